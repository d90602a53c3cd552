/** Has Codex draw one image that explains a strategy. */
import { drawInfographic } from '../client-strategies';
import { createLogger } from '../platform/logger';
import type { PythonStrategyMeta } from '../shared/python-strategies';
import { getPythonStrategy, requireStrategy, saveStrategyInfographic } from './storage/registry';

const MAX_CODE_CHARS = 6000;

function buildPrompt(strategy: PythonStrategyMeta & { code: string }, outputPath: string): string {
  return `Use imagegen tool:
Create a polished, easy-to-read infographic that explains this trading strategy in about 30 seconds of reading.

Strategy details (use exactly these, and read no other files):
- Name: ${strategy.name || strategy.id}
- Symbol: ${strategy.symbol || 'n/a'}
- Bar size: ${strategy.barSize || 'n/a'}
- Description: ${strategy.description || 'n/a'}
- Parameters (JSON):
${JSON.stringify(strategy.params, null, 2)}
Strategy logic (its Python evaluate() function, for reference):
\`\`\`python
${strategy.code.slice(0, MAX_CODE_CHARS)}
\`\`\`

Save image to: ${outputPath}

Rules:
- Produce a raster image file only. Do not edit source code or create other app files.
- Keep the infographic neutral as to the AI provider: do not name Codex.`;
}

export const generateLabInfographic = drawInfographic({
  logger: createLogger('LabInfographic'),
  find: (id) => requireStrategy(getPythonStrategy(id)),
  nameOf: ({ name, id }) => name || id,
  buildPrompt,
  save: saveStrategyInfographic,
  failureText: 'Failed to generate infographic.',
});
