/**
 * The tools for the Strategy Lab. They save drafts, and propose to start or stop a strategy, or to
 * change one that has run. They throw on failure.
 */
import {
  assertStrategyLoads,
  getPythonStrategy,
  listDeployments,
  listPythonStrategies,
  readVersion,
  savePythonStrategy,
  slugifyName,
} from '../../python_strategy_lab';
import type { StrategyLabResult, StrategyRunDraft } from '../../shared/copilot-messages';
import { InvalidInputError, NotFoundError } from '../../shared/errors';
import { parseJsonRecord } from '../../shared/json';
import type { PythonStrategyMeta, PythonStrategySaveRequest } from '../../shared/python-strategies';
import { isSameSymbol } from '../../shared/symbols';
import { isRecord, readText, toAmountOrNull } from '../../shared/value-readers';
import type { CopilotContext } from '../types';
import { firstText, readChartBarSize, readToolSymbol, type ToolArguments } from './drafts';

/** Returns the id, or with a number if another strategy has it: different names can share one. */
function findFreeId(id: string, existing: PythonStrategyMeta[]): string {
  const isTaken = (candidate: string) => existing.some((strategy) => strategy.id === candidate);
  let candidate = id;
  for (let number = 2; isTaken(candidate); number += 1) candidate = `${id}-${number}`;
  return candidate;
}

/** Maps the ids that the agent expects to the actual ids of this turn's drafts. */
export type DraftIds = Map<string, string>;

/** Agents often put code into a Markdown block. */
const withoutFence = (code: string) => /^```\w*\n(.*)```$/s.exec(code)?.[1] ?? code;

/** Finds the strategy that a draft revises: by its id, else by its name and symbol. */
function findRevised(
  id: string,
  draft: { name: string; symbol: string },
): PythonStrategyMeta | null {
  const existing = listPythonStrategies();
  const isNamed = ({ name, symbol }: PythonStrategyMeta) =>
    name.toLowerCase() === draft.name.toLowerCase() && isSameSymbol(symbol ?? '', draft.symbol);
  return existing.find((one) => one.id === id) ?? existing.find(isNamed) ?? null;
}

/**
 * Saves a strategy, if the lab can load its code. A revision keeps its id, and all that the agent
 * doesn't name. Of a strategy that has run, it is only proposed.
 */
export async function draftStrategy(
  args: ToolArguments,
  context: CopilotContext,
  draftIds: DraftIds,
): Promise<Pick<StrategyLabResult, 'change' | 'strategy'> | StrategyRunDraft> {
  const requestedId = firstText(args['id'], args['strategyId']);
  const requestedName = firstText(args['strategyName'], args['title']);
  const requestedSymbol = firstText(args['symbol']);
  // Keep an invalid symbol such as CL=F, so that it is rejected.
  const symbol = readToolSymbol(requestedSymbol, context) || requestedSymbol;
  const name = requestedName || 'Copilot Strategy Draft';
  const knownId = draftIds.get(requestedId) ?? requestedId;
  const revised = findRevised(knownId, { name: requestedName, symbol });
  const code =
    withoutFence(firstText(args['code'])) || (revised && getPythonStrategy(revised.id)?.code);
  if (!code) throw new InvalidInputError('Strategy draft code is required.');
  await assertStrategyLoads(code);

  const { params, paramsJson } = args;
  const requestedParams = isRecord(params) ? params : parseJsonRecord(readText(paramsJson));
  const id = revised?.id ?? (requestedId || findFreeId(slugifyName(name), listPythonStrategies()));
  const fields = {
    id,
    name: requestedName || revised?.name || name,
    symbol: revised && !requestedSymbol ? revised.symbol : symbol,
    barSize: firstText(
      args['barSize'],
      args['timeframe'],
      revised?.barSize,
      readChartBarSize(context),
    ),
    params: { ...revised?.params, ...requestedParams },
    description: firstText(args['description'], args['summary'], revised?.description),
  };
  const request: PythonStrategySaveRequest = { ...fields, code };
  draftIds.set(slugifyName(name), id);
  if (requestedId) draftIds.set(requestedId, id);
  if (!revised?.deployment)
    return { change: revised ? 'updated' : 'created', strategy: savePythonStrategy(request) };
  const strategy = { ...revised, ...fields };
  const revision = { ...request, revises: readVersion(id) };
  return { action: 'change', strategy, revision, deployment: {}, runningBeside: [] };
}

/** An agent that drafts and starts a strategy in one answer can only guess the draft's id. */
function findRequested(args: ToolArguments, draftIds: DraftIds): string {
  const id = firstText(args['strategyId'], args['id']);
  return draftIds.get(id) ?? id;
}

export function proposeStart(args: ToolArguments, draftIds: DraftIds): StrategyRunDraft {
  const id = findRequested(args, draftIds);
  if (!id) throw new InvalidInputError('Strategy id is required to deploy.');
  const strategy = findStrategy(id);
  if (!strategy) throw new NotFoundError('Strategy not found.');
  const earlier = strategy.deployment;
  const barSize = firstText(args['barSize']) || undefined;
  // Two weeks of minutes are plenty, but of daily bars they are too few.
  const keepsLookback =
    earlier?.isLookbackChosen && earlier.barSize === (barSize ?? strategy.barSize);
  return {
    action: 'start',
    strategy,
    deployment: {
      barSize,
      evaluateEverySecs: toAmountOrNull(args['evaluateEverySecs']) ?? earlier?.evaluateEverySecs,
      lookbackDays:
        toAmountOrNull(args['lookbackDays']) ?? (keepsLookback ? earlier.lookbackDays : undefined),
      sessionStart: firstText(args['sessionStart'], earlier?.sessionStart) || undefined,
      sessionEnd: firstText(args['sessionEnd'], earlier?.sessionEnd) || undefined,
      // Otherwise it would take over the user's own shares, and signal their sale.
      ignoreOpenPosition: earlier?.ignoreOpenPosition,
      revises: earlier?.updatedAt ?? '',
    },
    runningBeside: listDeployments()
      .filter((other) => other.id !== id && isSameSymbol(other.symbol ?? '', strategy.symbol ?? ''))
      .map(({ name }) => name),
  };
}

export function proposeStop(args: ToolArguments): StrategyRunDraft {
  const id = firstText(args['strategyId'], args['id']);
  if (!id) throw new InvalidInputError('Strategy id is required to stop deployment.');
  const strategy = findStrategy(id);
  if (!strategy) throw new NotFoundError('Strategy was not found.');
  if (!strategy.deployment?.active) {
    throw new InvalidInputError(`"${strategy.name}" isn't running.`);
  }
  return { action: 'stop', strategy, deployment: {}, runningBeside: [] };
}

const findStrategy = (id: string) => listPythonStrategies().find((strategy) => strategy.id === id);
