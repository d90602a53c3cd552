/** The data files of a desk after two years of daily use. */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { ClientStrategyDocument } from '../../app/shared/client-strategies';

const DAY_MS = 86_400_000;
const ORDERS = 30_000;
const letters = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'];

/** Made-up tickers. The local market quotes any. */
export const listSymbols = (count: number): string[] =>
  letters.flatMap((a) => letters.map((b) => `Q${a}${b}`)).slice(0, count);

/** 60 strategies, 10 of them active, 2 of these on the whole watchlist. */
const listStrategies = (symbols: readonly string[]): ClientStrategyDocument[] =>
  Array.from({ length: 60 }, (_, index) => ({
    id: `desk-${index}`,
    name: `Strategy ${index}`,
    status: index < 10 ? 'active' : 'paused',
    ...(index < 2 ? { runScope: 'watchlist' } : { symbols: [symbols[index]!] }),
    code: `module.exports = {
      metadata: {
        name: 'Strategy ${index}',
        evaluationCadence: '${index === 0 ? 'tick' : 'bar_close'}',
        requiredBarSizes: ['${index === 1 ? '5 mins' : '1 min'}'],
      },
      evaluate: (context) => ({ matched: context.price < 0, summary: 'Never' }),
    };`,
    definition: {
      executionMode: 'live',
      entry: { enabled: true, side: 'buy', orderType: 'market', quantity: 1 },
    },
  }));

/** Two lines, as the page logs them: when the order is sent, and with the broker's reply. */
function describeOrder(index: number, symbol: string, rules: string, time: number): string {
  const createdAt = new Date(time).toISOString();
  const id = `desk-${index % 60}:${symbol}:${createdAt}`;
  const record = {
    id,
    executionKey: id,
    strategyId: `desk-${index % 60}`,
    strategyRules: rules,
    symbol,
    createdAt,
    serverReceivedAt: createdAt,
    account: { broker: 'simulation', accountId: 'SIM-DEMO' },
    status: 'submitting',
    payload: { symbol, side: index % 2 ? 'sell' : 'buy', orderType: 'market', quantity: 10 },
  };
  const response = { success: true, orders: [{ status: 'Submitted', note: 'x'.repeat(1_500) }] };
  const lines = [record, { ...record, status: 'live_submitted', response }];
  return lines.map((line) => `${JSON.stringify(line)}\n`).join('');
}

export interface FullDesk {
  symbols: readonly string[];
  /** Besides the 60 that do nothing. */
  strategy: ClientStrategyDocument;
  now: number;
}

/** The execution log has 130 MB. Call it before the page opens; the server needs no restart. */
export function writeFullDesk(root: string, { symbols, strategy, now }: FullDesk): void {
  const data = path.join(root, 'data');
  mkdirSync(data, { recursive: true });
  const strategies = listStrategies(symbols);
  writeFileSync(path.join(data, 'strategies.json'), JSON.stringify([strategy, ...strategies]));
  const rules = JSON.stringify(strategies[0]).repeat(2);
  const orders = Array.from({ length: ORDERS }, (_, index) => {
    // The newest is of yesterday.
    const time = now - DAY_MS * (1 + 730 * (1 - index / ORDERS));
    return describeOrder(index, symbols[index % symbols.length]!, rules, time);
  });
  writeFileSync(path.join(data, 'strategy_executions.jsonl'), orders.join(''));
}
