import { readTextFileSync } from '../../platform/files';
import { CLIENT_STRATEGY_CONTRACT_FILE } from '../config';

/** The contract of alerts and client strategies, without the examples at its end. */
export function buildStrategyCodeSection(): string {
  const [rules = ''] = (readTextFileSync(CLIENT_STRATEGY_CONTRACT_FILE) ?? '').split(
    /^## Examples$/m,
  );
  return `ALERT AND CLIENT STRATEGY CODE:
Whole strategies follow as examples at the end of ${CLIENT_STRATEGY_CONTRACT_FILE}

${rules.replace(/^#+ /gm, '').trim()}`;
}
