/** Codex accepts only schemas whose objects require all of their properties. */
export function findSchemaFault(schema, place = 'schema') {
  // An array is judged by its items, and `place` grows on the way down, as in
  // `schema.steps[].name`. Without `items` there is nothing to reject.
  if (schema.type === 'array') return findSchemaFault(schema.items ?? {}, `${place}[]`);
  const { properties } = schema;
  if (!properties) return undefined;
  if (schema.additionalProperties !== false) {
    return `${place}: 'additionalProperties' is required to be false.`;
  }
  // Names the first missing property only; nested objects are checked once this level is in order.
  const missing = Object.keys(properties).find((name) => !schema.required?.includes(name));
  if (missing) return `${place}: 'required' must include '${missing}'.`;
  for (const [name, member] of Object.entries(properties)) {
    const fault = findSchemaFault(member, `${place}.${name}`);
    if (fault) return fault;
  }
  return undefined;
}

/** Any valid value, for answers without a writer of their own. */
export function fillSchema(schema, text) {
  if (schema.enum) return schema.enum[0];
  const variants = schema.anyOf ?? schema.oneOf;
  if (variants) return fillSchema(variants[0], text);
  // A type may be a list, of which the last entry wins: `['null', 'string']` gives the text,
  // `['string', 'null']` gives null.
  const type = [schema.type].flat().at(-1);
  if (type === 'array') return schema.items ? [fillSchema(schema.items, text)] : [];
  if (type === 'number' || type === 'integer') return schema.minimum ?? 50;
  if (type === 'boolean') return false;
  if (type === 'null') return null;
  // Strings end here, as do schemas that have neither a type nor properties.
  if (type !== 'object' && !schema.properties) return text;
  const members = Object.entries(schema.properties ?? {});
  return Object.fromEntries(members.map(([name, member]) => [name, fillSchema(member, text)]));
}
