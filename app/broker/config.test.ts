import { expect, test } from 'vitest';
import { readBrokerMeta } from './broker-meta';
import { BROKER_CATALOG } from './catalog';
import { getBrokerConfig } from './config';

const keys = { ALPACA_API_KEY_ID: ' key ', ALPACA_API_SECRET_KEY: 'secret' };

test('defaults to Interactive Brokers in live mode when nothing is set', () => {
  expect(getBrokerConfig({})).toEqual({
    providers: BROKER_CATALOG,
    activeBroker: 'ib',
    isProfileInvalid: false,
    ib: { port: null, tradingMode: 'live', paper: false, missingCredentials: ['IB_PORT'] },
    alpaca: {
      tradingMode: 'paper',
      paper: true,
      baseUrl: 'https://paper-api.alpaca.markets',
      apiKeyId: '',
      apiSecretKey: '',
      liveTradingAcknowledged: false,
      missingCredentials: ['ALPACA_API_KEY_ID', 'ALPACA_API_SECRET_KEY'],
    },
    simulation: {
      startingCash: 100_000,
      buyingPowerMultiplier: 2,
      commissionPerShare: 0,
      slippageBps: 0,
      resetOnStart: false,
    },
  });
});

test.each<[NodeJS.ProcessEnv, object]>([
  [{ BROKER_PROFILE: ' Alpaca ' }, { activeBroker: 'alpaca' }],
  [{ BROKER_PROFILE: 'toString' }, { activeBroker: 'ib' }],
  [{ IB_PORT: '4002' }, { ib: { port: 4002, tradingMode: 'paper', paper: true } }],
  [{ IB_PORT: '4001' }, { ib: { tradingMode: 'live', paper: false, missingCredentials: [] } }],
  [{ IB_PORT: '5000' }, { ib: { tradingMode: 'live' } }],
  [{ IB_PORT: '7496', IB_TRADING_MODE: ' PAPER' }, { ib: { tradingMode: 'paper', paper: true } }],
  [{ IB_PORT: '7497', IB_TRADING_MODE: 'live' }, { ib: { tradingMode: 'live', paper: false } }],
  [keys, { alpaca: { apiKeyId: 'key', apiSecretKey: 'secret', missingCredentials: [] } }],
  [
    { ALPACA_TRADING_MODE: 'Live ', ALPACA_LIVE_TRADING_ACK: 'YES' },
    {
      alpaca: {
        tradingMode: 'live',
        paper: false,
        baseUrl: 'https://api.alpaca.markets',
        liveTradingAcknowledged: true,
      },
    },
  ],
  [
    { ALPACA_LIVE_TRADING_ACK: 'enabled', ALPACA_BASE_URL: ' http://localhost:9/ ' },
    { alpaca: { liveTradingAcknowledged: false, baseUrl: 'http://localhost:9' } },
  ],
  [
    {
      SIM_BUYING_POWER_MULTIPLIER: '0.5',
      SIM_ACCOUNT_STARTING_CASH: '-50',
      SIM_SLIPPAGE_BPS: ' 5 ',
    },
    { simulation: { buyingPowerMultiplier: 1, startingCash: 0, slippageBps: 5 } },
  ],
  [
    { SIM_BUYING_POWER_MULTIPLIER: 'two', SIM_RESET_ON_START: 'on', SIM_ACCOUNT_STARTING_CASH: '' },
    { simulation: { buyingPowerMultiplier: 2, resetOnStart: true, startingCash: 100_000 } },
  ],
])('the settings %j give %j', (env, expected) => {
  expect(getBrokerConfig(env)).toMatchObject(expected);
});

test('returns the id, label and trading mode of each broker', () => {
  const config = getBrokerConfig({ ALPACA_TRADING_MODE: 'live', IB_PORT: '4002' });
  const metas = (['ib', 'alpaca', 'simulation'] as const).map((id) =>
    Object.values(readBrokerMeta(id, config)).join(', '),
  );
  expect(metas).toEqual([
    'ib, Interactive Brokers, paper, true',
    'alpaca, Alpaca Live, live, false',
    'simulation, Simulation Demo, simulation, true',
  ]);
});
