/** The three tools that change the Strategy Lab at once. Each throws when it can't. */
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
  /** Empty when the call names none. */
  symbol: string;
}

/**
 * Returns the id of the draft that the call revises, else a free one. A deployed strategy and one of
 * another symbol are never revised, nor is one of another name unless the call gives its id. Names
 * can share a slug: of a Hebrew name, only the ticker is left.
 */
function chooseId({ id, name, symbol }: DraftIdentity, existing: PythonStrategyMeta[]): string {
  const isRevisable = (strategy: PythonStrategyMeta) =>
    !strategy.deployment?.active && (!symbol || !strategy.symbol || strategy.symbol === symbol);
  const asked = existing.find((strategy) => strategy.id === id);
  if (id && (!asked || isRevisable(asked))) return id;

  const isRevised = (strategy: PythonStrategyMeta) =>
    isRevisable(strategy) && readText(strategy.name).toLowerCase() === name.toLowerCase();
  // Without a Latin letter or digit the slug comes from the clock, and so never repeats.
  const namesake = toStrategySlug(name) ? undefined : existing.find(isRevised);
  if (namesake) return namesake.id;

  const slug = slugifyName(name);
  for (let number = 1; ; number += 1) {
    const candidate = number === 1 ? slug : `${slug}-${number}`;
    const holder = existing.find((strategy) => strategy.id === candidate);
    if (!holder || isRevised(holder)) return candidate;
  }
}

/** The ids that drafts of this turn got, by those that their calls lead to expect. */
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
  const askedId = typeof args['id'] === 'string' ? args['id'] : '';
  const askedName = existing.find(({ id }) => id === askedId)?.name;
  const name = firstText(strategyName, title, askedName, 'Copilot Strategy Draft').slice(
    0,
    MAX_NAME_CHARS,
  );
  const symbol = readTicker(args['symbol']);
  const id = chooseId({ id: askedId, name, symbol }, existing);
  const revised = existing.find((strategy) => strategy.id === id);
  const strategy = savePythonStrategy({
    id,
    name,
    symbol:
      symbol ||
      // CL=F is to be refused, not replaced by the symbol on screen.
      firstText(args['symbol']) ||
      revised?.symbol ||
      readTicker(context['selectedSymbol']),
    barSize: firstText(
      args['barSize'],
      args['timeframe'],
      revised?.barSize,
      readChartBarSize(context),
    ),
    params: isRecord(params) ? params : (parseJsonRecord(readText(paramsJson)) ?? {}),
    description: firstText(args['description'], args['summary']),
    code,
    status: 'draft',
  });
  draftIds.set(askedId || slugifyName(name), id);
  return { change: revised ? 'updated' : 'created', strategy };
}

export function deployStrategy(args: ToolArguments, draftIds: DraftIds): LabChange {
  const askedId = firstText(args['strategyId'], args['id']);
  if (!askedId) throw new InvalidInputError('Strategy id is required to deploy.');
  // An agent that drafts and deploys in one answer can only guess the draft's id.
  const id = draftIds.get(askedId) ?? askedId;
  // The registry has defaults for what is missing, and for numbers that aren't above 0.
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
