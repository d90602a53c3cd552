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

/**
 * Never returns the id of a strategy with another name. Names can share a slug: of a Hebrew name,
 * only the ticker is left.
 */
function chooseId(name: string, existing: PythonStrategyMeta[]): string {
  const hasName = (strategy: PythonStrategyMeta) =>
    readText(strategy.name).toLowerCase() === name.toLowerCase();
  // Without a Latin letter or digit the slug comes from the clock, and so never repeats.
  const namesake = toStrategySlug(name) ? undefined : existing.find(hasName);
  if (namesake) return namesake.id;

  const slug = slugifyName(name);
  for (let number = 1; ; number += 1) {
    const id = number === 1 ? slug : `${slug}-${number}`;
    const holder = existing.find((strategy) => strategy.id === id);
    if (!holder || hasName(holder)) return id;
  }
}

export function createStrategyDraft(args: ToolArguments, context: CopilotContext): LabChange {
  const existing = listPythonStrategies();
  const code = firstText(args['code']);
  if (!code) throw new InvalidInputError('Strategy draft code is required.');
  const { id, params, paramsJson, strategyName, title } = args;
  const name = firstText(strategyName, title, 'Copilot Strategy Draft').slice(0, MAX_NAME_CHARS);
  const strategy = savePythonStrategy({
    id: typeof id === 'string' && id ? id : chooseId(name, existing),
    name,
    symbol: readTicker(args['symbol'], context['selectedSymbol']),
    barSize: firstText(args['barSize'], args['timeframe'], readChartBarSize(context)),
    params: isRecord(params) ? params : (parseJsonRecord(readText(paramsJson)) ?? {}),
    description: firstText(args['description'], args['summary']),
    code,
    status: 'draft',
  });
  const isKnown = existing.some((known) => known.id === strategy.id);
  return { change: isKnown ? 'updated' : 'created', strategy };
}

export function deployStrategy(args: ToolArguments): LabChange {
  const id = firstText(args['strategyId'], args['id']);
  if (!id) throw new InvalidInputError('Strategy id is required to deploy.');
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
