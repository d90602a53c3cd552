const MAX_SLUG_CHARS = 48;

/** Derives a Python strategy's id from its name. The result may be empty or reserved. */
export function toStrategySlug(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_SLUG_CHARS);
}
