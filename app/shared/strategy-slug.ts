/** Derives a Python strategy's id or a file's name from a name. The result may be empty or reserved. */
export function toStrategySlug(name: string, maxChars = 48): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, maxChars);
}
