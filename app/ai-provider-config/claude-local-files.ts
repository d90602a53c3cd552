/** Finds the models that the user has worked with in what Claude Code keeps of its sessions. */
import { createReadStream } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { findModelsInText } from './claude-models';

const DEEPEST_FOLDER = 3;
const LARGEST_FILE = 4 * 1024 * 1024;
/** No name is longer: one that lies across the border of two pieces is found in the second. */
const MAX_NAME = 80;

/** Reads in small pieces, between which live prices get their turn, and stops when time is up. */
export async function findClaudeModelsInFiles(limitMs: number): Promise<string[]> {
  const endsAt = Date.now() + limitMs;
  const found = new Set<string>();
  for (const name of ['stats-cache.json', 'projects', 'telemetry']) {
    for await (const text of readTexts(path.join(homedir(), '.claude', name), DEEPEST_FOLDER)) {
      if (Date.now() > endsAt) return [...found];
      for (const id of findModelsInText(text)) found.add(id);
    }
  }
  return [...found];
}

/** What can't be read is left out: the files are the tool's own, and none of them is needed. */
async function* readTexts(place: string, deeper: number): AsyncGenerator<string> {
  try {
    const about = await stat(place);
    if (about.isDirectory()) {
      const entries = deeper < 0 ? [] : await readdir(place, { withFileTypes: true });
      for (const entry of entries) {
        if (!entry.isSymbolicLink()) yield* readTexts(path.join(place, entry.name), deeper - 1);
      }
    } else if (/\.(jsonl?|md|txt)$/i.test(place) && about.size <= LARGEST_FILE) {
      let end = '';
      // Names are plain ASCII, for which this encoding is the fastest.
      for await (const piece of createReadStream(place, 'latin1') as AsyncIterable<string>) {
        yield end + piece;
        end = piece.slice(-MAX_NAME);
      }
    }
  } catch {
    // The next one may be readable.
  }
}
