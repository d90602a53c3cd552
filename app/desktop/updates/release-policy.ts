/*
 * Loads the release policy over HTTP and turns each failure into an empty policy, so callers need
 * no error handling of their own.
 */
import { createLogger } from '../../platform/logger';
import { readRecord } from '../../shared/value-readers';
import type { ReleasePolicy } from '../update-policy';
import type { UpdateSettings } from './config';

const logger = createLogger('Updater');

/** Returns an empty policy if there is none, which makes every available update required. */
export async function fetchReleasePolicy({
  policyUrl,
  policyTimeoutMs,
}: UpdateSettings): Promise<ReleasePolicy> {
  try {
    // The signal also covers reading the body below, so a reply that stalls halfway is given up
    // too.
    const reply = await fetch(policyUrl, {
      headers: { accept: 'application/json' },
      signal: AbortSignal.timeout(policyTimeoutMs),
    });
    // `fetch` resolves on statuses such as 404; throwing sends them to the same fallback as a
    // network error.
    if (!reply.ok) throw new Error(`HTTP ${reply.status}`);
    const policy: unknown = await reply.json();
    logger.info(`Loaded release policy from ${policyUrl}.`);
    return readRecord(policy);
  } catch (error) {
    logger.warn(`Could not load release policy from ${policyUrl}:`, error);
    return {};
  }
}
