/*
 * Translates two known error codes into chart problems; an error with another code, or one that
 * isn't an `AppError`, counts as 'failed'.
 */
import { PYTHON_MISSING } from '../../../shared/api';
import { AppError } from '../../../shared/errors';
import { UNSUPPORTED_SYMBOL } from '../../../shared/historical-bars';
import type { ChartProblem } from '../desk/states';

const problems: Record<string, ChartProblem> = {
  [UNSUPPORTED_SYMBOL]: 'unsupported',
  [PYTHON_MISSING]: 'python-missing',
};

/** Returns why a symbol's bars couldn't be loaded. */
export function chartProblemOf(error: unknown): ChartProblem {
  return (error instanceof AppError && problems[error.code ?? '']) || 'failed';
}
