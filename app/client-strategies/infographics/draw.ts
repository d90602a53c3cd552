/** The route that has Codex draw one image of a strategy, and stores it with the strategy. */
import path from 'node:path';
import type { Request, RequestHandler } from 'express';
import type { Logger } from '../../platform/logger';
import { sendFailure } from '../../platform/send-failure';
import type { StrategyInfographic, StrategyInfographicReply } from '../../shared/client-strategies';
import { NotFoundError, toApiErrorReply } from '../../shared/errors';
import { readText } from '../../shared/value-readers';
import { readInfographicConfig } from '../config';
import { GENERATED_INFOGRAPHIC_DIR, publicPathOf, slugifyStrategyName } from './files';
import { runCodexStrategyInfographic } from './generate';

interface InfographicSource<Strategy> {
  logger: Logger;
  /** Throws a `NotFoundError` if there is no such strategy. */
  find: (id: string, body: unknown) => Strategy | Promise<Strategy>;
  nameOf: (strategy: Strategy) => string;
  buildPrompt: (strategy: Strategy, outputPath: string) => string;
  /** Returns the strategy, unless it has been deleted meanwhile. */
  save: (
    id: string,
    infographic: StrategyInfographic,
  ) => object | null | Promise<object | undefined>;
  /** For an error without a message. */
  failureText: string;
}

/** Returns the record to store for a generated image. Its URL uses the host of the request. */
function describeInfographic(request: Request, imagePath: string): StrategyInfographic {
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

export function drawInfographic<Strategy extends object>(
  source: InfographicSource<Strategy>,
): RequestHandler {
  const { logger, failureText } = source;

  async function draw(request: Request) {
    const id = readText(request.params['id']);
    const strategy = await source.find(id, request.body);
    const strategyName = source.nameOf(strategy);
    const outputPath = path.join(
      GENERATED_INFOGRAPHIC_DIR,
      `${slugifyStrategyName(strategyName)}-${Date.now()}.png`,
    );
    logger.info('Generating with Codex', id, strategyName, outputPath);
    const { imagePath, finalMessage } = await runCodexStrategyInfographic({
      prompt: source.buildPrompt(strategy, outputPath),
      outputPath,
      config: readInfographicConfig(),
    });
    const infographic = describeInfographic(request, imagePath);
    return {
      success: true,
      provider: 'codex',
      strategyId: id,
      strategyName,
      imageUrl: infographic.imageUrl,
      imagePath,
      filename: infographic.filename,
      infographic,
      strategy: (await source.save(id, infographic)) ?? { ...strategy, infographic },
      message: finalMessage,
    } satisfies Omit<StrategyInfographicReply, 'strategy'> & { strategy: object };
  }

  return async (request, reply) => {
    try {
      reply.json(await draw(request));
    } catch (error) {
      if (error instanceof NotFoundError) throw error;
      const body = { ...toApiErrorReply(error, failureText), provider: 'codex' };
      sendFailure(reply, error, { logger, title: 'Generation failed:', body });
    }
  };
}
