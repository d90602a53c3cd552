/*
 * Turns client strategy documents into modules that can run, by way of either the decision
 * compiler or the code compiler. The document's source decides which one is used, and a document
 * that can't be compiled yields a message in place of a module.
 */
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { InvalidInputError } from '../../../shared/errors';
import { readText } from '../../../shared/value-readers';
import type { StrategyModule } from '../types';
import { describeCodeError } from './code-errors';
import { compileClientStrategyCode } from './compile-code';
import { compileDecisionDocument } from './decision-document';

/**
 * The absent field is declared as undefined in both variants, so a check of either `module` or
 * `error` tells TypeScript which one it has.
 */
export type CompiledClientStrategy =
  | { strategy: ClientStrategyDocument; module: StrategyModule; error?: undefined }
  | { strategy: ClientStrategyDocument; module?: undefined; error: string };

function compileStrategyDocument({ source, irSpec, code }: ClientStrategyDocument): StrategyModule {
  if (source === 'ir') {
    if (irSpec) return compileDecisionDocument(irSpec);
    throw new InvalidInputError(
      'Strategy document is marked as IR-backed but does not include an executable IR spec.',
    );
  }
  if (source === 'document') {
    throw new InvalidInputError(
      'This decision document is preview-only in Phase 1 and cannot be compiled for execution.',
    );
  }
  // Every source other than the two above ends here and is compiled as code.
  return compileClientStrategyCode(readText(code));
}

/** Returns one entry per document, in the same order: a module or an error. */
export function compileClientStrategies(
  strategies: readonly ClientStrategyDocument[],
): CompiledClientStrategy[] {
  return strategies.map((strategy) => {
    // The `try` is inside the loop, so one broken document costs only its own module and the
    // others still compile.
    try {
      return { strategy, module: compileStrategyDocument(strategy) };
    } catch (error) {
      return { strategy, error: describeCodeError(error, 'Failed to compile client strategy.') };
    }
  });
}
