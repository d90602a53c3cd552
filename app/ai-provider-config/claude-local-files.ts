/** Finds the Claude models that the user has worked with in Claude Code's session files. */
import { createReadStream } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { findModelsInText } from './claude-models';

const MAX_DEPTH = 3;
const MAX_FILE_BYTES = 4 * 1024 * 1024;
/** Longer than any model name. Names split between two chunks are found in the second. */
const MAX_NAME_LENGTH = 80;

/** Reads in small chunks, so that live prices aren't blocked, and stops at the time limit. */
export async function findClaudeModelsInFiles(limitMs: number): Promise<string[]> {
  const endsAt = Date.now() + limitMs;
  const found = new Set<string>();
  for (const name of ['stats-cache.json', 'projects', 'telemetry']) {
    for await (const text of readTexts(path.join(homedir(), '.claude', name), MAX_DEPTH)) {
      if (Date.now() > endsAt) return [...found];
      for (const id of findModelsInText(text)) found.add(id);
    }
  }
  return [...found];
}

/** Skips unreadable files: they belong to the tool, and none of them is needed. */
async function* readTexts(location: string, depth: number): AsyncGenerator<string> {
  try {
    const stats = await stat(location);
    if (stats.isDirectory()) {
      const entries = depth < 0 ? [] : await readdir(location, { withFileTypes: true });
      for (const entry of entries) {
        if (!entry.isSymbolicLink()) yield* readTexts(path.join(location, entry.name), depth - 1);
      }
    } else if (/\.(jsonl?|md|txt)$/i.test(location) && stats.size <= MAX_FILE_BYTES) {
      let tail = '';
      // Model names are ASCII, for which latin1 is the fastest encoding.
      for await (const chunk of createReadStream(location, 'latin1') as AsyncIterable<string>) {
        yield tail + chunk;
        tail = chunk.slice(-MAX_NAME_LENGTH);
      }
    }
  } catch {
    // Continue with the next file.
  }
}
