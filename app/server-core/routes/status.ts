import type { Express } from 'express';
import { DEVELOPMENT_PAGE_PORT } from '../cross-origin';
import { isPythonMissing } from '../../python-runtime';
import type {
  MarketDataStatusReply,
  MarketDataStatusReport,
} from '../../shared/market-data-providers';

/** The desktop process takes any answer as the sign that the server runs. */
export function registerHealthRoute(application: Express): void {
  application.get('/api/health', (_request, reply) => {
    reply.json({ success: true, service: 'Nimbrel', timestamp: new Date().toISOString() });
  });
}

/** The page asks again and again, so nothing here waits for a provider. */
export function registerProviderStatusRoute(
  application: Express,
  marketData: { providerStatus(): MarketDataStatusReport },
): void {
  application.get('/api/market-data/providers', (_request, reply) => {
    const status = marketData.providerStatus();
    reply.json({ ...status, isPythonMissing: isPythonMissing() } satisfies MarketDataStatusReply);
  });
}

/** For whoever opens the server's address before the page has been built. */
export function registerHomeRoute(application: Express): void {
  application.get('/', (_request, reply) => {
    const page = `http://localhost:${DEVELOPMENT_PAGE_PORT}`;
    reply.json({ message: `Server is running. Frontend is available at ${page}` });
  });
}
