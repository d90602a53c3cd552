import { expect, it } from 'vitest';
import type { BrokerId, BrokerOrder } from '../../../shared/broker-records';
import { etToInstant, formatEtTimestamp } from '../../../shared/market-time';
import { host, on, open, signal } from './fixtures/ticket';
import { computeFigures } from './order-logic';
import { decideTerms } from './order-terms';
import type { Ticket, TicketHost } from './ticket';

const morning = etToInstant('2026-12-30', '10:00')!;
const stop = { symbol: 'AAPL', action: 'SELL', orderType: 'STP LMT', remaining: 100 };
const long = { openPositionQuantity: 100 };
const stopLoss = { side: 'sell', orderType: 'stop' } as const;
const entry = { prefill: { ...signal, side: 'buy' as const, kind: 'entry' as const } };
const exit = { side: 'sell' as const, prefill: { ...signal, kind: 'exit' as const } };
const forDay = { tif: 'DAY', closesOnly: false };
const lasting = { tif: 'GTC', outsideRth: false, end: null };

it.each<[string, BrokerId, Partial<Ticket>, Partial<TicketHost>, object]>([
  ['a purchase', 'ib', {}, {}, { ...forDay, outsideRth: true, end: '20:00' }],
  ['a purchase', 'alpaca', {}, {}, { ...forDay, outsideRth: false, end: '16:00' }],
  ['a purchase', 'simulation', {}, {}, { ...forDay, outsideRth: true, end: null }],
  ['one with exits', 'ib', { stopLoss: on('2') }, {}, { tif: 'GTC', outsideRth: true, end: null }],
  ['a stop-loss', 'ib', stopLoss, long, { ...lasting, closesOnly: true, isSecondStop: false }],
  [
    'a second stop-loss, which nothing ties to the first one',
    'ib',
    stopLoss,
    { ...long, openOrders: [stop as BrokerOrder] },
    { tif: 'DAY', closesOnly: true, isSecondStop: true, end: '16:00' },
  ],
  ['a stop order for more than is held', 'ib', stopLoss, { openPositionQuantity: 60 }, forDay],
  [
    'a stop-loss for coins',
    'ib',
    stopLoss,
    { ...long, symbol: 'BTC-USD' },
    { ...lasting, outsideRth: true },
  ],
  [
    'a strategy’s entry',
    'simulation',
    { ...entry, stopLoss: on('2') },
    {},
    { entryRef: 'PYSTRAT-abc', tif: 'GTC', outsideRth: false, end: '16:00' },
  ],
  [
    'a strategy’s exit',
    'simulation',
    exit,
    long,
    { entryRef: null, closesOnly: true, outsideRth: true, end: null },
  ],
  [
    'such an exit with the side switched',
    'ib',
    { ...exit, side: 'buy' },
    long,
    { entryRef: 'PYSTRAT-abc', closesOnly: false },
  ],
])('decides the terms of %s at %s', (_name, broker, fields, surroundings, expected) => {
  const ticket = open(fields);
  const shown = { ...host, ...surroundings };
  const figures = computeFigures(ticket, 100, shown.openPositionQuantity);
  const { end, ...terms } = decideTerms(ticket, figures, shown, broker, morning);
  const time = end === null ? null : formatEtTimestamp(end)?.slice(11, 16);
  expect({ ...terms, end: time }).toMatchObject(expected);
});
