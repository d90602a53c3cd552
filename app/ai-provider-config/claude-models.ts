/** Claude's model names and their order in the model list. */

const families = ['fable', 'opus', 'sonnet', 'haiku'];

/** Always offered. An alias such as `opus` selects the newest model of its family. */
export const knownClaudeModels = [
  ...families,
  'claude-fable-5',
  'claude-opus-4-7',
  'claude-opus-4-6',
  'claude-sonnet-4-6',
  'claude-haiku-4-5-20251001',
  'claude-opus-4-5-20251101',
  'claude-sonnet-4-5-20250929',
];

export function findModelsInHelp(help: string): string[] {
  const quoted = help.matchAll(/'(fable|opus|sonnet|haiku|claude-[a-z\d-]+)'/gi);
  const named = help.matchAll(/\b(claude-(?:fable|opus|sonnet|haiku)-[a-z\d-]+)/gi);
  return [...quoted, ...named].map(([, id = '']) => id.toLowerCase());
}

/**
 * Requires a version, since any text may contain such words, and excludes retired models. Another
 * character must follow the name, since a chunk of text may end within it.
 */
export function findModelsInText(text: string): string[] {
  const names =
    /\bclaude-(?:fable|opus|sonnet|haiku)-\d[a-z\d]*(?:-[a-z\d]+)*(?=[^a-z\d])(?!-[a-z\d])/gi;
  return [...new Set(text.match(names))]
    .map((id) => id.toLowerCase().replace(/-v\d+$/, ''))
    .filter((id) => !/^claude-[a-z]+-4-(0|1|20250514)(-|$)/.test(id));
}

export function sortClaudeModels(ids: Iterable<string>): string[] {
  return [...new Set(ids)].sort((a, b) => {
    const [keyOfA, keyOfB] = [getSortKey(a), getSortKey(b)];
    const index = keyOfA.findIndex((number, position) => number !== keyOfB[position]);
    return index < 0 ? b.localeCompare(a) : keyOfA[index]! - keyOfB[index]!;
  });
}

/** Sort key: aliases first, then each family with its newest version first. */
function getSortKey(id: string): number[] {
  const alias = families.indexOf(id);
  if (alias >= 0) return [0, alias, 0, 0, 0];
  const family = families.findIndex((name) => id.includes(`-${name}-`));
  const version = /-(\d+)(?:-(\d{1,2}))?(?:-(\d{8}))?$/.exec(id);
  const [major = 0, minor = 0, date = 0] = (version ?? [])
    .slice(1)
    .map((part) => Number(part ?? 0));
  return [1, family < 0 ? families.length : family, -major, -minor, -date];
}
