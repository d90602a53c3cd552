/**
 * The tools for the Strategy Lab. They save new strategies, and propose to start or stop one. They
 * never change a saved strategy, and throw on failure.
 */
import {
  areRevisions,
  assertStrategyLoads,
  listDeployments,
  listPythonStrategies,
  nameRevision,
  savePythonStrategy,
  slugifyName,
} from '../../python_strategy_lab';
import type { StrategyRunDraft } from '../../shared/copilot-messages';
import { InvalidInputError, NotFoundError } from '../../shared/errors';
import { parseJsonRecord } from '../../shared/json';
import type { PythonStrategyMeta } from '../../shared/python-strategies';
import { isSameSymbol } from '../../shared/symbols';
import { isRecord, readText, toAmountOrNull } from '../../shared/value-readers';
import type { CopilotContext } from '../types';
import { firstText, readChartBarSize, readToolSymbol, type ToolArguments } from './drafts';

/** The lab cuts names at 120. This leaves room for a revision's number. */
const MAX_NAME_CHARS = 110;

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

/**
 * Saves a new strategy, if the lab can load its code. A revision of a saved one gets its name with a
 * number.
 */
export async function createStrategyDraft(
  args: ToolArguments,
  context: CopilotContext,
  draftIds: DraftIds,
): Promise<PythonStrategyMeta> {
  const code = withoutFence(firstText(args['code']));
  if (!code) throw new InvalidInputError('Strategy draft code is required.');
  await assertStrategyLoads(code);
  const existing = listPythonStrategies();
  const { params, paramsJson, strategyName, title } = args;
  const requestedId = readText(args['id']);
  const revised = existing.find(({ id }) => id === requestedId);
  const requestedName = firstText(
    strategyName,
    title,
    revised?.name,
    'Copilot Strategy Draft',
  ).slice(0, MAX_NAME_CHARS);
  const requestedSymbol = firstText(args['symbol'], revised?.symbol);
  // Keep an invalid symbol such as CL=F, so that it is rejected.
  const symbol = readToolSymbol(requestedSymbol, context) || requestedSymbol;
  const name = nameRevision({ name: requestedName, symbol }, existing);
  const isNewId = requestedId && !revised;
  const id = isNewId ? requestedId : findFreeId(slugifyName(name), existing);
  const strategy = savePythonStrategy({
    id,
    name,
    symbol,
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
  draftIds.set(slugifyName(requestedName), id);
  if (requestedId) draftIds.set(requestedId, id);
  return strategy;
}

/** An agent that drafts and starts a strategy in one answer can only guess the draft's id. */
function findRequested(args: ToolArguments, draftIds: DraftIds): string {
  const id = firstText(args['strategyId'], args['id']);
  return draftIds.get(id) ?? id;
}

/** What the user has chosen for the strategy, or else for the one that it revises. */
function findEarlierDeployment(strategy: PythonStrategyMeta) {
  const existing = listPythonStrategies();
  const revisions = existing.filter((other) => areRevisions(other, strategy, existing));
  return [strategy, ...revisions].find(({ deployment }) => deployment)?.deployment;
}

export function proposeStart(args: ToolArguments, draftIds: DraftIds): StrategyRunDraft {
  const id = findRequested(args, draftIds);
  if (!id) throw new InvalidInputError('Strategy id is required to deploy.');
  const strategy = findStrategy(id);
  if (!strategy) throw new NotFoundError('Strategy not found.');
  const earlier = findEarlierDeployment(strategy);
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
