import { parse } from 'acorn';
import { describeForbidden, findForbiddenCode, HIDDEN_GLOBALS } from '../../../shared/code-screen';
import { errorMessage, InvalidInputError } from '../../../shared/errors';
import { findForbiddenName, PAGE_STOPPERS } from '../../../shared/forbidden-names';
import { readText } from '../../../shared/value-readers';
import { isPlainRecord } from '../plain-data';
import type { StrategyModule, StrategyModuleMetadata } from '../types';
import { sourceNote, StrategyCodeError } from './code-errors';
import { instrumentCode } from './instrument-code';
import { checkTime, runWithTimeLimit, StrategyTimeLimitError } from './time-limit';
import { toOperand } from './unknown-figures';

type Program = (
  module: { exports: unknown },
  exports: unknown,
  ...instruments: [
    typeof checkTime,
    typeof toOperand,
    typeof performance,
    ...pageStoppers: (() => void)[],
  ]
) => void;

/** Cached, because parsing takes a hundred times as long as running the top level. */
const programs = new Map<string, Program>();
const MAX_PROGRAMS = 500;

function parseCode(code: string) {
  try {
    return parse(code, {
      ecmaVersion: 'latest',
      sourceType: 'script',
      allowReturnOutsideFunction: true,
    });
  } catch (error) {
    // The parser's message ends with line and column, as in "Unexpected token (2:17)".
    const [, message, line] = /^(.*) \((\d+):\d+\)$/.exec(errorMessage(error, '')) ?? [];
    if (message === undefined) throw error;
    throw new StrategyCodeError(message, Number(line));
  }
}

function parseProgram(code: string): Program {
  if (!code.trim()) throw new InvalidInputError('Strategy code is empty.');
  const forbidden = findForbiddenCode(code, 'client strategy');
  if (forbidden) throw new StrategyCodeError(forbidden.message, forbidden.line);
  const parsed = parseCode(code);
  const forbiddenName = findForbiddenName(parsed, 'client strategy');
  if (forbiddenName) throw new InvalidInputError(forbiddenName);

  const names = { checkTime: findFreeName('checkTime'), toOperand: findFreeName('toOperand') };
  // Running programs that the user wrote or adopted is the purpose here.
  // eslint-disable-next-line @typescript-eslint/no-implied-eval
  return new Function(
    'module',
    'exports',
    names.checkTime,
    names.toOperand,
    // An undeclared `performance = …` would replace the page's own, and no strategy could run any more.
    'performance',
    ...PAGE_STOPPERS,
    ...HIDDEN_GLOBALS,
    // In a function of its own, the code may declare variables with these names. As parameters, `module` and
    // `exports` survive a `var exports = exports || {}`.
    `'use strict';\n((module, exports) => {${instrumentCode(code, parsed, names)}\n})(module, exports)${sourceNote}`,
  ) as Program;

  function findFreeName(name: string): string {
    return code.includes(name) ? findFreeName(`${name}_`) : name;
  }
}

/**
 * Runs the top level of a strategy's code and returns its exports. Throws with a message for the
 * user if anything is wrong with it.
 */
export function compileClientStrategyCode(code: string): StrategyModule {
  let program = programs.get(code);
  if (!program) {
    program = parseProgram(code);
    if (programs.size >= MAX_PROGRAMS) programs.clear();
    programs.set(code, program);
  }
  const run = program;
  try {
    return runWithTimeLimit(() => {
      const module: { exports: unknown } = { exports: {} };
      const notes: Pick<StrategyModule, 'mistake'> = {};
      const noteMistakes = PAGE_STOPPERS.map((name) => () => {
        notes.mistake = describeForbidden(`"${name}" is`, 'client strategy');
      });
      run(module, module.exports, checkTime, toOperand, performance, ...noteMistakes);
      return Object.assign(notes, readExports(module.exports));
    });
  } catch (error) {
    // Don't run it again: strategies are recompiled whenever the user selects another symbol.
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
  // Called as a method of the exports, so that `this.metadata` works in the author's code.
  const evaluate: StrategyModule['evaluate'] = (context, sdk) => author.evaluate?.(context, sdk);
  const onSplit = typeof author.onSplit === 'function' ? author.onSplit : undefined;
  return { evaluate, onSplit, metadata: readMetadata(author.metadata) };
}

/**
 * Drops invalid fields, since other code relies on the types. `parameters` stays the author's
 * object: current values are written into it, where the author's code reads them.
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
