const MAX_SLUG_CHARS = 48;

/** The id that a Python strategy's name gives, unless it is empty or reserved. */
export function toStrategySlug(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_SLUG_CHARS);
}
