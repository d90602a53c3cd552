import path from 'node:path';
import { readEnvNumber } from '../platform/environment';
import { APP_FILES_ROOT } from '../python-runtime';

/** Holds `features.json` and the documents that the agents open themselves. */
export const PRODUCT_BRAIN_DIR = path.join(APP_FILES_ROOT, 'knowledge');

/** In characters. A limit of 0 or less doesn't clip. */
export function readProductBrainLimits() {
  return {
    capabilityMap: readEnvNumber(process.env['PRODUCT_BRAIN_MAX_DOC_CHARS'], 1600),
    knowledgeIndex: 1800,
    total: readEnvNumber(process.env['PRODUCT_BRAIN_MAX_TOTAL_CHARS'], 9000),
  };
}
