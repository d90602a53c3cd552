import path from 'node:path';
import type { Express, Request } from 'express';
import { createLogger } from '../../platform/logger';
import { sendFailure } from '../../platform/send-failure';
import type {
  ClientStrategyDocument,
  StrategyInfographic,
  StrategyInfographicReply,
} from '../../shared/client-strategies';
import { NotFoundError, toApiErrorReply } from '../../shared/errors';
import { isRecord, readText } from '../../shared/value-readers';
import { readInfographicConfig } from '../config';
import type { StrategyStore } from '../strategy-store';
import { runCodexStrategyInfographic } from './generate';
import {
  isInfographicName,
  GENERATED_INFOGRAPHIC_DIR,
  publicPathOf,
  slugifyStrategyName,
} from './files';
import { buildStrategyInfographicPrompt, titleOf } from './strategy-prompt';

const logger = createLogger('StrategyInfographic');

/** Public, since the page loads the images with plain <img> elements. */
export function registerInfographicFileRoute(application: Express): void {
  application.get('/src/images/generated/:filename', (request, reply, next) => {
    const { filename } = request.params;
    if (!isInfographicName(filename)) {
      reply.status(400).json({ success: false, error: 'Invalid image filename.' });
      return;
    }
    reply.sendFile(filename, { root: GENERATED_INFOGRAPHIC_DIR }, (failure) => {
      if (!failure) return;
      if (reply.headersSent) return next(failure);
      reply.status(404).json({ success: false, error: 'Generated infographic not found.' });
    });
  });
}

/** Returns the record to store for a generated image. Its URL uses the host of the request. */
export function describeInfographic(request: Request, imagePath: string): StrategyInfographic {
  const filename = path.basename(imagePath);
  const publicPath = publicPathOf(filename);
  return {
    provider: 'codex',
    imageUrl: `${request.protocol}://${request.get('host')}${publicPath}`,
    publicPath,
    imagePath,
    filename,
    generatedAt: new Date().toISOString(),
  };
}

/** This route requires a signed-in user. */
export function registerInfographicRoute(application: Express, store: StrategyStore): void {
  const config = readInfographicConfig();

  /**
   * A strategy in the request body is stored first, because Codex reads it from the strategies
   * file.
   */
  async function findStrategy(id: string, body: unknown): Promise<ClientStrategyDocument> {
    const given = isRecord(body) ? body['strategy'] : undefined;
    const strategy =
      isRecord(given) && given['id'] === id
        ? await store.adopt(given as unknown as ClientStrategyDocument)
        : await store.find(id);
    if (!strategy) throw new NotFoundError('Strategy not found for infographic generation.');
    return strategy;
  }

  async function draw(request: Request): Promise<StrategyInfographicReply> {
    const id = readText(request.params['id']);
    const strategy = await findStrategy(id, request.body);
    const strategyName = titleOf(strategy);
    const outputPath = path.join(
      GENERATED_INFOGRAPHIC_DIR,
      `${slugifyStrategyName(strategyName)}-${Date.now()}.png`,
    );
    logger.info('Generating with Codex', id, strategyName, outputPath);
    const prompt = buildStrategyInfographicPrompt(strategy, outputPath);
    const { imagePath, finalMessage } = await runCodexStrategyInfographic({
      prompt,
      outputPath,
      config,
    });
    const infographic = describeInfographic(request, imagePath);
    const { imageUrl, filename } = infographic;
    return {
      success: true,
      provider: 'codex',
      strategyId: id,
      strategyName,
      imageUrl,
      imagePath,
      filename,
      infographic,
      strategy: (await store.saveStrategyInfographic(id, infographic)) ?? {
        ...strategy,
        infographic,
      },
      message: finalMessage,
    };
  }

  application.post('/api/client-strategies/:id/infographic', async (request, reply) => {
    try {
      reply.json(await draw(request));
    } catch (error) {
      if (error instanceof NotFoundError) throw error;
      const failure = toApiErrorReply(error, 'Failed to generate strategy infographic.');
      sendFailure(reply, error, {
        logger,
        title: 'Generation failed:',
        body: { ...failure, provider: 'codex' },
      });
    }
  });
}
