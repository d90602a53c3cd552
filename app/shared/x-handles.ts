import { readText } from './value-readers';

/**
 * Parses X handles from a text or a list, one per line or separated by commas, with or without "@".
 * Of handles that differ only in case, the first is kept.
 */
export function parseRealtimeNewsXHandles(value: unknown): {
  handles: string[];
  invalid: string[];
} {
  const handles = new Map<string, string>();
  const invalid: string[] = [];
  for (const entry of [value]
    .flat()
    .map(readText)
    .join('\n')
    .split(/[\n,]+/)) {
    const handle = entry.trim().replace(/^@+/, '');
    if (!handle || handles.has(handle.toLowerCase())) continue;
    if (/^\w{1,20}$/.test(handle)) handles.set(handle.toLowerCase(), handle);
    else invalid.push(handle);
  }
  return { handles: [...handles.values()], invalid };
}
