import type { AiProviderId } from '../../../shared/ai-providers';
import { resolveAiProviderPreference } from '../../foundation/agents';

export const SCAN_ROW_LIMIT = 20;
export const AUTO_SCAN_INTERVAL_MS = 120_000;
export const NOTICE_DURATION_MS = 3500;

/** How long a stored AI Read counts as fresh. */
export const scannerAiCacheTtlMs = 300_000;
export const scannerIntradayBarSize = '5 mins';

/** The agent for the market story and the AI Read. */
export const resolveScannerAiProvider = (): AiProviderId => resolveAiProviderPreference();
