import * as z from 'zod';
import { invalidArgument } from './errors';

/**
 * Validates a body. Unknown fields are rejected, so that no test passes with a half-understood
 * request.
 */
export function parseBody<Schema extends z.ZodType>(
  schema: Schema,
  body: unknown,
): z.output<Schema> {
  const result = schema.safeParse(body);
  if (!result.success) throw invalidArgument(z.prettifyError(result.error));
  return result.data;
}
