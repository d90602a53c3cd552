/** Builders for the JSON schemas of agent replies. */

export const text = { type: 'string' };
export const number = { type: 'number' };
export const oneOf = (values: readonly string[]) => ({ type: 'string', enum: values });
export const listOf = (items: object) => ({ type: 'array', items });

/** Codex accepts only objects that require all of their properties and allow no others. */
export const objectOf = (properties: Record<string, object>) => ({
  type: 'object',
  additionalProperties: false,
  required: Object.keys(properties),
  properties,
});
