import { parse } from 'acorn';
import { findForbiddenCode, HIDDEN_GLOBALS } from '../../../shared/code-screen';
import { InvalidInputError } from '../../../shared/errors';
import { findForbiddenName } from '../../../shared/forbidden-names';
import { readText } from '../../../shared/value-readers';
import { isPlainRecord } from '../plain-data';
import type { StrategyModule, StrategyModuleMetadata } from '../types';
import { addTimeChecks } from './time-checks';
import { checkTime, runWithTimeLimit, StrategyTimeLimitError } from './time-limit';

type Program = (module: { exports: unknown }, exports: unknown, check: () => void) => void;

/** Reading a text takes a hundred times as long as running its top level. */
const programs = new Map<string, Program>();
const MAX_PROGRAMS = 500;

function readProgram(code: string): Program {
  if (!code.trim()) throw new InvalidInputError('Strategy code is empty.');
  const forbidden = findForbiddenCode(code, 'client strategy');
  if (forbidden) throw new InvalidInputError(forbidden);
  const parsed = parse(code, {
    ecmaVersion: 'latest',
    sourceType: 'script',
    allowReturnOutsideFunction: true,
  });
  const forbiddenName = findForbiddenName(parsed, 'client strategy');
  if (forbiddenName) throw new InvalidInputError(forbiddenName);

  let check = 'checkTime';
  while (code.includes(check)) check += '_';
  // Strategies are programs that the user wrote or took over; running them is what this is for.
  // eslint-disable-next-line @typescript-eslint/no-implied-eval
  return new Function(
    'module',
    'exports',
    check,
    ...HIDDEN_GLOBALS,
    `'use strict';\n${addTimeChecks(code, parsed, check)}`,
  ) as Program;
}

/**
 * Runs the top level of a strategy's code and takes what it exports. Whatever is wrong with it is an
 * error with a message for the user.
 */
export function compileClientStrategyCode(code: string): StrategyModule {
  let program = programs.get(code);
  if (!program) {
    program = readProgram(code);
    if (programs.size >= MAX_PROGRAMS) programs.clear();
    programs.set(code, program);
  }
  const run = program;
  try {
    return runWithTimeLimit(() => {
      const module: { exports: unknown } = { exports: {} };
      run(module, module.exports, checkTime);
      return readExports(module.exports);
    });
  } catch (error) {
    // Once is enough: strategies are compiled again whenever the user looks at another symbol.
    if (error instanceof StrategyTimeLimitError) {
      programs.set(code, () => {
        throw error;
      });
    }
    throw error;
  }
}

function readExports(exports: unknown): StrategyModule {
  const author = exports as Partial<StrategyModule> | null | undefined;
  if (typeof author?.evaluate !== 'function') {
    throw new InvalidInputError(
      'Client strategy module must export an evaluate(context, sdk) function.',
    );
  }
  // Called on the exports, where the author's code looks for its own metadata.
  const evaluate: StrategyModule['evaluate'] = (context, sdk) => author.evaluate?.(context, sdk);
  const metadata = readMetadata(author.metadata);
  return metadata ? { evaluate, metadata } : { evaluate };
}

/**
 * Others read it, so what isn't as it should be is left out. The parameters stay the author's own:
 * the values of the moment are written where the code looks for them.
 */
function readMetadata(metadata: unknown): StrategyModuleMetadata | undefined {
  if (!isPlainRecord(metadata)) return undefined;
  const { name, requiredBarSizes, primaryBarSize, schedule } = metadata;
  return {
    ...metadata,
    name: readText(name),
    requiredBarSizes: Array.isArray(requiredBarSizes) ? requiredBarSizes.map(readText) : undefined,
    primaryBarSize: readText(primaryBarSize),
    schedule: isPlainRecord(schedule) ? schedule : undefined,
  };
}
