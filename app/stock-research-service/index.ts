/*
 * Binds the company research handlers to their GET routes on an Express application. The handlers
 * are built when `registerRoutes` runs, all from the one `services` object passed to the factory,
 * so they share its configuration. Both snapshot routes use the same handler factory and differ
 * only in the `withMarket` flag.
 */
import type { Express } from 'express';
import { handleCompanyDescriptionRequest } from './company-description';
import { handleIbFundamentalsRequest } from './ib-fundamentals';
import { handleResearchSnapshotRequest } from './snapshot';
import type { ResearchServices } from './types';

export { readResearchConfig } from './config';

/** Company research: the snapshot, the fundamentals and the description. */
export function createStockResearchService(services: ResearchServices) {
  return {
    registerRoutes(application: Express): void {
      application.get(
        '/api/research/:symbol/snapshot',
        handleResearchSnapshotRequest(services, { withMarket: true }),
      );
      application.get(
        '/api/research/:symbol/sec-snapshot',
        handleResearchSnapshotRequest(services, { withMarket: false }),
      );
      application.get(
        '/api/ai/research-fundamentals/:symbol',
        handleIbFundamentalsRequest(services),
      );
      application.get(
        '/api/ai/company-description/:symbol',
        handleCompanyDescriptionRequest(services),
      );
    },
  };
}
