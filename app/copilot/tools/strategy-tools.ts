/** The three tools that change the Strategy Lab without confirmation. They throw on failure. */
import {
  clearDeployment,
  listPythonStrategies,
  savePythonStrategy,
  setDeployment,
  slugifyName,
} from '../../python_strategy_lab';
import { readTicker } from '../../shared/agent-texts';
import type { StrategyLabResult } from '../../shared/copilot-messages';
import { InvalidInputError, NotFoundError } from '../../shared/errors';
import { parseJsonRecord } from '../../shared/json';
import type { PythonStrategyMeta } from '../../shared/python-strategies';
import { toStrategySlug } from '../../shared/strategy-slug';
import { isRecord, readText, toAmountOrNull } from '../../shared/value-readers';
import type { CopilotContext } from '../types';
import { firstText, readChartBarSize, type ToolArguments } from './drafts';

export type LabChange = Omit<StrategyLabResult, 'detectedAt'>;

const MAX_NAME_CHARS = 120;

interface DraftIdentity {
  id: string;
  name: string;
  /** Empty if the call has no symbol. */
  symbol: string;
}

/**
 * Returns the id of the draft to update, else an unused id. Never updates a deployed strategy or
 * one for another symbol, nor one with another name unless the call has its id. Different names can
 * share a slug: that of a Hebrew name contains only the ticker.
 */
function chooseId({ id, name, symbol }: DraftIdentity, existing: PythonStrategyMeta[]): string {
  const isUpdatable = (strategy: PythonStrategyMeta) =>
    !strategy.deployment?.active && (!symbol || !strategy.symbol || strategy.symbol === symbol);
  const requested = existing.find((strategy) => strategy.id === id);
  if (id && (!requested || isUpdatable(requested))) return id;

  const isSameDraft = (strategy: PythonStrategyMeta) =>
    isUpdatable(strategy) && readText(strategy.name).toLowerCase() === name.toLowerCase();
  // A name without Latin letters or digits gets a new time-based slug each time.
  const sameName = toStrategySlug(name) ? undefined : existing.find(isSameDraft);
  if (sameName) return sameName.id;

  const slug = slugifyName(name);
  for (let number = 1; ; number += 1) {
    const candidate = number === 1 ? slug : `${slug}-${number}`;
    const current = existing.find((strategy) => strategy.id === candidate);
    if (!current || isSameDraft(current)) return candidate;
  }
}

/** Maps the ids that the agent expects to the actual ids of this turn's drafts. */
export type DraftIds = Map<string, string>;

export function createStrategyDraft(
  args: ToolArguments,
  context: CopilotContext,
  draftIds: DraftIds,
): LabChange {
  const existing = listPythonStrategies();
  const code = firstText(args['code']);
  if (!code) throw new InvalidInputError('Strategy draft code is required.');
  const { params, paramsJson, strategyName, title } = args;
  const requestedId = typeof args['id'] === 'string' ? args['id'] : '';
  const requestedName = existing.find(({ id }) => id === requestedId)?.name;
  const name = firstText(strategyName, title, requestedName, 'Copilot Strategy Draft').slice(
    0,
    MAX_NAME_CHARS,
  );
  const symbol = readTicker(args['symbol']);
  const id = chooseId({ id: requestedId, name, symbol }, existing);
  const previous = existing.find((strategy) => strategy.id === id);
  const strategy = savePythonStrategy({
    id,
    name,
    symbol:
      symbol ||
      // Keep an invalid symbol such as CL=F, so that it is rejected.
      firstText(args['symbol']) ||
      previous?.symbol ||
      readTicker(context['selectedSymbol']),
    barSize: firstText(
      args['barSize'],
      args['timeframe'],
      previous?.barSize,
      readChartBarSize(context),
    ),
    params: isRecord(params) ? params : (parseJsonRecord(readText(paramsJson)) ?? {}),
    description: firstText(args['description'], args['summary']),
    code,
    status: 'draft',
  });
  draftIds.set(requestedId || slugifyName(name), id);
  return { change: previous ? 'updated' : 'created', strategy };
}

export function deployStrategy(args: ToolArguments, draftIds: DraftIds): LabChange {
  const requestedId = firstText(args['strategyId'], args['id']);
  if (!requestedId) throw new InvalidInputError('Strategy id is required to deploy.');
  // An agent that drafts and deploys in one answer can only guess the id of the draft.
  const id = draftIds.get(requestedId) ?? requestedId;
  // The registry applies defaults to missing values and to numbers that aren't positive.
  const strategy = setDeployment(id, {
    barSize: firstText(args['barSize']) || undefined,
    evaluateEverySecs: toAmountOrNull(args['evaluateEverySecs']) ?? undefined,
    lookbackDays: toAmountOrNull(args['lookbackDays']) ?? undefined,
    sessionStart: firstText(args['sessionStart']) || undefined,
    sessionEnd: firstText(args['sessionEnd']) || undefined,
  });
  return { change: 'updated', strategy };
}

export function undeployStrategy(args: ToolArguments): LabChange {
  const id = firstText(args['strategyId'], args['id']);
  if (!id) throw new InvalidInputError('Strategy id is required to stop deployment.');
  const strategy = clearDeployment(id);
  if (!strategy) throw new NotFoundError('Strategy was not found.');
  return { change: 'updated', strategy };
}
