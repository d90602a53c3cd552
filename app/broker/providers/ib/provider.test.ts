import { afterEach, expect, test, vi } from 'vitest';
import type { SendIbServiceCommand } from '../../../ib-connection';
import { createIbConnectionState } from '../../../ib-connection/state';
import { getBrokerConfig } from '../../config';
import { IBBrokerProvider } from './provider';

afterEach(() => vi.unstubAllEnvs());

test.each([
  ['IB_PORT', '7496'],
  ['IB_HOST', 'other-machine'],
])('forgets that the account was a paper account when %s changes', async (name, value) => {
  vi.stubEnv('IB_TRADING_MODE', '');
  vi.stubEnv('IB_PORT', '4001');
  const sendIBServiceCommand = (async () => ({
    success: true,
    accountId: 'DU1234567',
  })) as SendIbServiceCommand;
  const provider = new IBBrokerProvider({ ...createIbConnectionState(), sendIBServiceCommand });
  await provider.getPositions(getBrokerConfig());
  expect(provider.health(getBrokerConfig())).toMatchObject({ tradingMode: 'paper', paper: true });

  vi.stubEnv(name, value);
  expect(provider.health(getBrokerConfig())).toMatchObject({ tradingMode: 'live', paper: false });
});
