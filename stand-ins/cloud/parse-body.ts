import * as z from 'zod';
import { invalidArgument } from './errors';

/** Reads a body. What its schema doesn't know is refused, so that no test passes on half a call. */
export function parseBody<Schema extends z.ZodType>(
  schema: Schema,
  body: unknown,
): z.output<Schema> {
  const result = schema.safeParse(body);
  if (!result.success) throw invalidArgument(z.prettifyError(result.error));
  return result.data;
}
