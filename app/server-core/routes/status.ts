import type { Express } from 'express';
import { DEVELOPMENT_PAGE_PORT } from '../cross-origin';
import { isPythonMissing } from '../../python-runtime';
import type {
  MarketDataStatusReply,
  MarketDataStatusReport,
} from '../../shared/market-data-providers';

/** Desktop processes poll this to find the server, and recognise their own by its id. */
export function registerHealthRoute(application: Express, instance: string): void {
  application.get('/api/health', (_request, reply) => {
    reply.json({
      success: true,
      service: 'Nimbrel',
      instance,
      timestamp: new Date().toISOString(),
    });
  });
}

/** Polled by the page, so it never waits for a provider. */
export function registerProviderStatusRoute(
  application: Express,
  marketData: { providerStatus(): MarketDataStatusReport },
): void {
  application.get('/api/market-data/providers', async (_request, reply) => {
    const status = marketData.providerStatus();
    reply.json({
      ...status,
      isPythonMissing: await isPythonMissing(),
    } satisfies MarketDataStatusReply);
  });
}

/** Shown at the server's address if the page isn't built. */
export function registerHomeRoute(application: Express): void {
  application.get('/', (_request, reply) => {
    const page = `http://localhost:${DEVELOPMENT_PAGE_PORT}`;
    reply.json({ message: `Server is running. Frontend is available at ${page}` });
  });
}
