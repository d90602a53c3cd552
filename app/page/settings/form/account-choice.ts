/*
 * Reduces the settings that choose a trading account to one text. writeSettings compares this text
 * from before and after a save to notice that orders now go elsewhere.
 */
import { BROKER_IDS, type BrokerId } from '../../../shared/broker-records';
import type { SettingField } from '../../../shared/settings';
import type { SettingValues } from '../types';
import { readValues } from './values';

/**
 * A change to one of these counts as another account. Simulation has none, so its broker id alone
 * identifies it.
 */
const accountKeys: Record<BrokerId, readonly string[]> = {
  ib: ['IB_HOST', 'IB_PORT'],
  alpaca: ['ALPACA_TRADING_MODE', 'ALPACA_API_KEY_ID', 'ALPACA_LIVE_TRADING_ACK'],
  simulation: [],
};

/**
 * An empty value takes the setting's default; an unknown one, or no default, ends at 'ib'.
 */
export function normalizeBrokerChoice(value?: string, definition?: SettingField): BrokerId {
  const choice = value || definition?.defaultValue;
  return BROKER_IDS.find((id) => id === choice) ?? 'ib';
}

/** Returns a text that changes with the account that the values choose: by default, the saved ones. */
export function readAccountChoice(
  fields: readonly SettingField[],
  values: SettingValues = readValues(fields),
): string {
  const find = (key: string) => fields.find((field) => field.key === key);
  const broker = normalizeBrokerChoice(values['BROKER_PROFILE'], find('BROKER_PROFILE'));
  // An empty value is read as the default, so clearing a field that held its default doesn't count
  // as a change.
  const chosen = accountKeys[broker].map((key) => values[key] || find(key)?.defaultValue);
  return [broker, ...chosen].join('\n');
}
