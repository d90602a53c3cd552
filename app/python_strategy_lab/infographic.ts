/** Has Codex draw one image that explains a strategy. */
import path from 'node:path';
import type { RequestHandler } from 'express';
import {
  describeInfographic,
  GENERATED_INFOGRAPHIC_DIR,
  readInfographicConfig,
  runCodexStrategyInfographic,
  slugifyStrategyName,
} from '../client-strategies';
import { createLogger } from '../platform/logger';
import { sendFailure } from '../platform/send-failure';
import { toApiErrorReply } from '../shared/errors';
import type {
  PythonStrategyInfographicReply,
  PythonStrategyMeta,
} from '../shared/python-strategies';
import { readText } from '../shared/value-readers';
import { getPythonStrategy, requireStrategy, saveStrategyInfographic } from './storage/registry';

const logger = createLogger('LabInfographic');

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

export const generateLabInfographic: RequestHandler = async (request, reply) => {
  const strategy = requireStrategy(getPythonStrategy(readText(request.params['id'])));
  const strategyName = strategy.name || strategy.id;
  try {
    const filename = `${slugifyStrategyName(strategyName)}-${Date.now()}.png`;
    const outputPath = path.join(GENERATED_INFOGRAPHIC_DIR, filename);
    logger.info('Generating with Codex', strategy.id, outputPath);
    const { imagePath, finalMessage } = await runCodexStrategyInfographic({
      prompt: buildPrompt(strategy, outputPath),
      outputPath,
      config: readInfographicConfig(),
    });
    const infographic = describeInfographic(request, imagePath);
    reply.json({
      success: true,
      provider: 'codex',
      strategyId: strategy.id,
      strategyName,
      imageUrl: infographic.imageUrl,
      imagePath,
      filename: infographic.filename,
      infographic,
      strategy: saveStrategyInfographic(strategy.id, infographic) ?? { ...strategy, infographic },
      message: finalMessage,
    } satisfies PythonStrategyInfographicReply);
  } catch (error) {
    const failure = toApiErrorReply(error, 'Failed to generate infographic.');
    sendFailure(reply, error, {
      logger,
      title: 'Generation failed:',
      body: { ...failure, provider: 'codex' },
    });
  }
};
