/** After another account was chosen, strategies trade there by themselves: the user has to know which. */
import type { BrokerId } from '../../../shared/broker-records';
import type { SettingField } from '../../../shared/settings';
import { fetchClientStrategies } from '../../foundation/api';
import { normalizeBrokerChoice } from '../brokers/broker-picker';

const accountKeys: Record<BrokerId, readonly string[]> = {
  ib: ['IB_HOST', 'IB_PORT'],
  alpaca: ['ALPACA_TRADING_MODE', 'ALPACA_API_KEY_ID', 'ALPACA_LIVE_TRADING_ACK'],
  simulation: [],
};

/** Returns a text that changes with the saved settings that choose the account. */
export function readAccountChoice(fields: readonly SettingField[]): string {
  const find = (key: string) => fields.find((field) => field.key === key);
  const profile = find('BROKER_PROFILE');
  const broker = normalizeBrokerChoice(profile?.value, profile);
  const values = accountKeys[broker].map((key) => find(key)?.value || find(key)?.defaultValue);
  return [broker, ...values].join('\n');
}

/** Returns the names of the strategies that send orders without asking. */
export async function listAutomaticStrategies(): Promise<string[]> {
  const strategies = await fetchClientStrategies();
  return strategies
    .filter(({ status, definition }) => status === 'active' && definition?.executionMode === 'live')
    .map(({ id, name }) => name || id);
}
