import { EventName, IBApi } from '@stoqey/ib';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startHelper, type HelperProcess, type Line } from './helper-process';
import { startIbGatewayStandIn, type IbGatewayStandIn } from './index';

let gateway: IbGatewayStandIn;
let stream: HelperProcess;
/**
 * The Gateway reads this through `now`. Unless a test moves it, no 5-second bar ends, however long
 * the test takes.
 */
let clock: number;

const startStream = () =>
  startHelper('stream_realtime_bars_multi.py', [
    '--host',
    '127.0.0.1',
    '--port',
    gateway.port,
    '--extended_hours',
    '--client_id',
    100,
  ]);
const command = (action: string, symbol: string) => stream.write({ action, symbol, barSize: '5' });
/**
 * Arrays match only at equal length, so one line too many fails as well. The lines are emptied
 * only after a match, since a failed `expect` throws first; each call therefore sees just what
 * came after the previous one.
 */
const next = (expected: Line[]) =>
  vi.waitFor(() => {
    expect(stream.lines).toMatchObject(expected);
    stream.lines.length = 0;
  });
/** Number of requests of this type that the Gateway has received. */
const asked = (request: number) =>
  gateway.received.filter(({ fields }) => fields[0] === `${request}`).length;

beforeEach(async () => {
  // This is a multiple of five seconds, so a bar requested now starts at exactly 15:00:00 and ends
  // after `clock += 5000`.
  clock = Date.parse('2026-03-02T15:00:00Z');
  gateway = await startIbGatewayStandIn({ prices: { AAPL: 100, 'BRK B': 500 }, now: () => clock });
  stream = startStream();
});
afterEach(async () => {
  // The script goes first, so that it doesn't see its connection break.
  await stream.stop();
  await gateway.stop();
});

test('streams prices, first as ticks for building bars, then as bars', async () => {
  command('subscribe', 'AAPL');
  // The last trade may be days old, so it must not start a bar of today.
  const first = { type: 'tick', symbol: 'AAPL', last_price: 100, volume: 0, prevClose: 100 };
  await next([{ type: 'subscribed', symbol: 'AAPL' }, first]);
  gateway.setPrice('AAPL', 101);
  await next([
    {
      type: 'tick',
      last_price: 101,
      volume: 100,
      bid: 101,
      ask: 101,
      aggregateBar: true,
      open: 101,
      high: 101,
      low: 101,
      close: 101,
    },
  ]);
  // The Gateway sets a bar's start when the request for bars (50) arrives. If the clock moved
  // earlier, the first bar would start at 15:00:05 and the expectations below would shift.
  await vi.waitFor(() => expect(asked(50)).toBe(1));
  clock += 5000;
  gateway.setPrice('AAPL', 102);
  // The bar from 15:00:00 to 15:00:05 has ended here, yet the script prints only the tick. Its
  // first printed bar is the next one.
  await next([{ type: 'tick', last_price: 102 }]);
  clock += 5000;
  gateway.setPrice('AAPL', 103);
  const bar = { type: 'bar', symbol: 'AAPL', date: '2026-03-02T15:00:05.000Z', volume: 100 };
  // The Gateway sends ended bars before changed quotes, hence this order. The still market builds
  // a bar from the price at the time of sending, so it opens at 103, not 102.
  await next([
    { ...bar, open: 103, close: 103 },
    { type: 'tick', last_price: 103 },
  ]);

  command('unsubscribe', 'AAPL');
  await next([{ type: 'unsubscribed', symbol: 'AAPL' }]);
  // Nobody follows AAPL now. A line for this price would make the next list too long.
  gateway.setPrice('AAPL', 104);
  command('subscribe', 'BRK.B');
  await next([
    { type: 'subscribed', symbol: 'BRK.B' },
    { symbol: 'BRK.B', last_price: 500 },
  ]);
  // Quotes were requested for both symbols, and one request each ended AAPL's quotes and its bars.
  expect([asked(1), asked(2), asked(51)]).toEqual([2, 1, 1]);
  expect(stream.complaints()).toBe('');
});

test('reports the symbol that IB rejects, and continues with the others', async () => {
  command('subscribe', 'NOPE');
  const message = 'No security definition has been found for the request (error 200)';
  await next([{ type: 'error', symbol: 'NOPE', message }]);
  command('subscribe', 'AAPL');
  await next([{ type: 'subscribed' }, { type: 'tick' }]);
});

test('drops the bars of one symbol to make room for quotes of another', async () => {
  // The number of lines is fixed when the Gateway starts, so the pair from `beforeEach` is
  // replaced. The new Gateway runs on the real time, not on `clock`.
  await stream.stop();
  await gateway.stop();
  gateway = await startIbGatewayStandIn({ lines: 2, prices: { AAPL: 1, MSFT: 2, GE: 3 } });
  stream = startStream();
  command('subscribe', 'AAPL');
  await vi.waitFor(() => expect(stream.lines.at(-1)).toMatchObject({ last_price: 1 }));
  // AAPL must hold both lines, one for quotes and one for bars, before MSFT asks for one.
  await vi.waitFor(() => expect(asked(50)).toBe(1));
  stream.lines.length = 0;
  command('subscribe', 'MSFT');
  await next([
    { type: 'subscribed', symbol: 'MSFT' },
    { symbol: 'MSFT', last_price: 2 },
  ]);
  expect(asked(51)).toBe(1);
  // Both lines now carry quotes, so there are no bars left to give up and GE is refused.
  command('subscribe', 'GE');
  const message = 'Max number of tickers has been reached (error 101)';
  await next([{ type: 'error', symbol: 'GE', message }]);
  // AAPL has lost its bars but not its quotes, so its ticks must build bars again.
  gateway.setPrice('AAPL', 1.5);
  await next([{ type: 'tick', symbol: 'AAPL', aggregateBar: true }]);
});

test('builds bars from ticks while IB has ended them, and subscribes to them again', async () => {
  command('subscribe', 'AAPL');
  await vi.waitFor(() => expect(asked(50)).toBe(1));
  clock += 10_000;
  await vi.waitFor(() => expect(stream.lines.at(-1)).toMatchObject({ type: 'bar' }));
  gateway.endBars();
  gateway.setPrice('AAPL', 101);
  await vi.waitFor(() =>
    expect(stream.lines.at(-1)).toMatchObject({ last_price: 101, aggregateBar: true }),
  );
  await vi.waitFor(() => expect(asked(50)).toBe(2));
  expect(stream.complaints()).toBe('');
});

test('reports a symbol whose prices stand still, until they go on', async () => {
  gateway.unsubscribeData('BRK B');
  command('subscribe', 'BRK.B');
  await next([
    { type: 'stalled', symbol: 'BRK.B', message: expect.stringContaining('not subscribed') },
  ]);
  command('unsubscribe', 'BRK.B');
  command('subscribe', 'BRK.B');
  command('subscribe', 'AAPL');
  // Two subscriptions, but one confirmation: BRK.B has no price and, as above, would only be
  // reported as stalled.
  await next([{ type: 'unsubscribed' }, { type: 'subscribed' }, { type: 'tick' }]);
  // Nobody follows it any more when its silence would be reported.
  command('unsubscribe', 'BRK.B');
  await next([{ type: 'unsubscribed' }]);
  // Both trades happen during the break and add 200 shares to the day's volume. The tick after it
  // may count only 100.
  gateway.breakDataFarm();
  gateway.setPrice('AAPL', 101);
  gateway.setPrice('AAPL', 102);
  const message = 'Market data farm connection is broken:usfarm';
  await next([{ type: 'stalled', symbol: 'AAPL', message }]);
  gateway.breakDataFarm(false);
  // Trades of the break aren't part of the next bar.
  await next([{ type: 'tick', symbol: 'AAPL', last_price: 102, volume: 100, aggregateBar: true }]);
});

test.each([1100, 2103])(
  'leaves what it missed before notice %d out of the next bar',
  async (code) => {
    command('subscribe', 'AAPL');
    await next([{ type: 'subscribed' }, { type: 'tick' }]);
    gateway.announce(code, 'The connection is broken.');
    gateway.setPrice('AAPL', 101);
    gateway.setPrice('AAPL', 102);
    await vi.waitFor(() => expect(stream.lines.at(-1)).toMatchObject({ last_price: 102 }));
    // The notice may cause lines of other types, so only the ticks are checked, and `next` isn't
    // used.
    const ticks = stream.lines.filter(({ type }) => type === 'tick');
    for (const tick of ticks) expect(tick).toMatchObject({ volume: 100, aggregateBar: true });
  },
);

test('reports a lost connection without a symbol, and confirms each symbol after reconnecting', async () => {
  command('subscribe', 'AAPL');
  await next([{ type: 'subscribed' }, { type: 'tick' }]);
  gateway.breakDataFarm();
  // Not awaited yet, so that the data farm is mended while the Gateway is still down.
  const restarted = gateway.restart(100);
  gateway.breakDataFarm(false);
  await restarted;
  // `next` has removed the first confirmation, so this one can only come from the new connection.
  await vi.waitFor(() => expect(stream.lines.map(({ type }) => type)).toContain('subscribed'));
  const [loss] = stream.lines;
  expect(loss).toMatchObject({ type: 'error' });
  expect(loss!.message).toContain('peer closed connection');
  expect(loss).not.toHaveProperty('symbol');
  await vi.waitFor(() => expect(stream.lines.at(-1)).toMatchObject({ last_price: 100 }));
  // The silence of the lost connection isn't reported as that of the new one.
  gateway.unsubscribeData('BRK B');
  command('subscribe', 'BRK.B');
  const stalled = () => stream.lines.filter(({ type }) => type === 'stalled');
  await vi.waitFor(() => expect(stalled()).not.toEqual([]));
  expect(stalled()).toMatchObject([{ symbol: 'BRK.B' }]);
  expect(stream.complaints()).toBe('');
});

test('uses another client id while IB still reserves its own, and exits if all are taken', async () => {
  await stream.stop();
  // The script tries its own id and then four more, each 1000 higher. These clients occupy all
  // five.
  const holders = [100, 1100, 2100, 3100, 4100].map((clientId) => {
    const holder = new IBApi({ host: '127.0.0.1', port: gateway.port, clientId });
    const ready = new Promise((resolve) => holder.once(EventName.nextValidId, resolve));
    holder.connect();
    return { holder, ready };
  });
  await Promise.all(holders.map(({ ready }) => ready));
  stream = startStream();
  expect(await stream.ended).toBe(1);
  const notices = stream.complaints().trim().split('\n');
  // There is one notice per change of id: five attempts make four changes.
  expect(notices).toHaveLength(4);
  for (const notice of notices) expect(notice).toMatch(/client id is already in use.*client_id \d/);

  holders[1]!.holder.disconnect();
  // Until the Gateway has noticed the disconnection, the script could still find 1100 in use.
  await vi.waitFor(() => expect(gateway.connectedClients()).not.toContain(1100));
  stream = startStream();
  command('subscribe', 'AAPL');
  await next([{ type: 'subscribed' }, { type: 'tick' }]);
  expect(gateway.connectedClients()).toContain(1100);
  for (const { holder } of holders) holder.disconnect();
});
