/*
 * Connects the copilot's HTTP paths to their handlers. The upload and the chat share one image
 * store: the upload answers with an imageId, and the chat handler receives the same store to find
 * the image. Only the upload brings its own body parser; the two streaming routes expect a body
 * that is already parsed.
 */
import express, { type Express, type Request } from 'express';
import type { AiProviderCatalog } from '../ai-provider-config';
import { errorMessage, InvalidInputError } from '../shared/errors';
import { readRecord } from '../shared/value-readers';
import { streamStockAnalysis } from './analysis/analysis-stream';
import { forwardAgentToLab } from './chat/agent-lab-access';
import { createImportImageStore, IMPORT_IMAGE_TYPES } from './chat/import-images';
import { streamCopilotMessage } from './chat/message-stream';
import type { RequestBody } from './request';

const MAX_IMAGE_BYTES = 12 * 1024 * 1024;

const bodyOf = ({ body }: Request): RequestBody => readRecord(body);

/**
 * Registers the screenshot upload, the chat and the stock analysis. None of them requires a token.
 */
export function registerCopilotRoutes(app: Express, aiProviders: AiProviderCatalog): void {
  const images = createImportImageStore();
  // Express runs handlers in the order of registration, so this one sees a request before the
  // routes below do.
  app.use(forwardAgentToLab);

  app.post(
    '/api/watchlist-copilot/portfolio-import-image',
    express.raw({ type: IMPORT_IMAGE_TYPES, limit: MAX_IMAGE_BYTES }),
    (request, reply) => {
      const bytes: unknown = request.body;
      // With a content type outside the accepted list, express.raw doesn't produce a Buffer, so
      // such requests end here as well.
      if (!Buffer.isBuffer(bytes) || bytes.length === 0) {
        throw new InvalidInputError(
          'Send the screenshot as a raw image body (PNG, JPEG, or WebP).',
        );
      }
      try {
        reply.json({ success: true, imageId: images.save(bytes) });
      } catch (error) {
        const message = errorMessage(error, 'Failed to store the screenshot.');
        // A failed save is reported as invalid input, with the original error kept as its cause.
        throw new InvalidInputError(message, { cause: error });
      }
    },
  );

  app.post('/api/watchlist-copilot/messages-stream', (request, reply) =>
    streamCopilotMessage(bodyOf(request), reply, { aiProviders, images }),
  );

  app.post('/api/watchlist-copilot/analyze-stock', (request, reply) =>
    streamStockAnalysis(bodyOf(request), reply, aiProviders),
  );
}
