/*
 * Tests the simulated Alpaca trading API over HTTP, from placing orders to the positions and cash
 * that result. Each test starts a server of its own, which reads its clock from `time`, so a test
 * moves the market by assigning to that variable. Orders change state after the reply to a
 * request, so tests poll for a status with `becomes` before they check what follows from it.
 * Expected prices come straight from the server's market at the same `time`.
 */
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { WAIT_TIMEOUT_MS } from '../../tests/helpers/wait-timeout';
import { startAlpacaStandIn, type AlpacaStandIn } from './index';

/**
 * Quantities and prices are strings, as in the API. A rejected request is read through this type
 * too, and then `message` is the field to look at.
 */
interface OrderReply {
  id: string;
  status: string;
  qty: string;
  filled_qty: string;
  filled_avg_price: string | null;
  type: string;
  replaces: string | null;
  legs: OrderReply[] | null;
  message?: string;
}

/** A Wednesday at 13:30 in New York. */
const start = Date.parse('2026-12-16T18:30:00Z');
/**
 * The server reads this variable through a closure, so an assignment takes effect at its next look
 * at the clock. It stands still otherwise, which keeps quotes constant within a test.
 */
let time: number;
let alpaca: AlpacaStandIn;
// A new server also means a new account, so tests can count on 100,000 in cash and no orders.
beforeEach(async () => {
  time = start;
  alpaca = await startAlpacaStandIn({ now: () => time });
});
afterEach(() => alpaca.stop());

/**
 * Returns the status with the parsed body instead of throwing on an error status, so that tests
 * can check rejections. It throws if no answer comes within `patienceMs`.
 */
async function call<Reply = OrderReply>(
  method: string,
  path: string,
  body?: object,
  patienceMs = WAIT_TIMEOUT_MS,
) {
  const { ALPACA_API_KEY_ID, ALPACA_API_SECRET_KEY } = alpaca.environment;
  const response = await fetch(`${alpaca.url}/v2/${path}`, {
    method,
    headers: {
      'APCA-API-KEY-ID': ALPACA_API_KEY_ID,
      'APCA-API-SECRET-KEY': ALPACA_API_SECRET_KEY,
      ...(body && { 'Content-Type': 'application/json' }),
    },
    body: body && JSON.stringify(body),
    signal: AbortSignal.timeout(patienceMs),
  });
  // Read as text first, because a successful DELETE answers 204 with an empty body, which
  // `response.json()` would fail on.
  const text = await response.text();
  return { status: response.status, reply: (text ? JSON.parse(text) : null) as Reply };
}

/**
 * `terms` comes last and so overrides the defaults, as `{ qty: '0' }` does among the rejected
 * orders.
 */
const order = (terms: object) => ({
  symbol: 'AAPL',
  qty: '10',
  side: 'buy',
  type: 'market',
  time_in_force: 'day',
  ...terms,
});
const submit = async (terms: object) => (await call('POST', 'orders', order(terms))).reply;
/**
 * `nested=true` puts the legs of a bracket into their parent's `legs`, so `read` finds a parent by
 * its id but not its legs.
 */
const listOrders = async (status = 'all') =>
  (await call<OrderReply[]>('GET', `orders?status=${status}&nested=true`)).reply;
const read = async (id: string) => (await listOrders()).find((candidate) => candidate.id === id);
/**
 * Polls in real time, while the market's `time` stands still. The result must be awaited, or the
 * check has no effect.
 */
const becomes = (id: string, status: string) =>
  expect.poll(async () => (await read(id))?.status).toBe(status);
const quoteOf = (symbol: string) => alpaca.market.quote(alpaca.market.find(symbol)!, time);

describe('the trading API', () => {
  it('fills a market order at the market price and books it', async () => {
    // Taken before the order is placed; as `time` doesn't move, the order fills at this very
    // price.
    const { ask } = quoteOf('AAPL');
    const submitted = await submit({ client_order_id: 'mine' });
    expect(submitted).toMatchObject({ status: 'pending_new', client_order_id: 'mine' });
    await becomes(submitted.id, 'filled');
    expect(await read(submitted.id)).toMatchObject({
      filled_qty: '10',
      filled_avg_price: String(ask),
    });

    const { reply: positions } = await call<object[]>('GET', 'positions');
    expect(positions).toMatchObject([
      { symbol: 'AAPL', qty: '10', side: 'long', avg_entry_price: String(ask) },
    ]);
    const { reply: account } = await call<Record<string, string>>('GET', 'account');
    // Buying costs the ask, but holdings count at the trade price. With an ask of 200.02 and a
    // trade at 200.00, ten shares leave 97,999.80 in cash and 99,999.80 in equity.
    expect(Number(account.cash)).toBeCloseTo(100_000 - 10 * ask, 2);
    expect(Number(account.equity)).toBeCloseTo(
      100_000 - 10 * (ask - quoteOf('AAPL').trade.price),
      2,
    );
  });

  it('keeps a limit order until its replacement can fill', async () => {
    const { ask } = quoteOf('AAPL');
    // A tenth below the ask, so it can't fill and is still open when it is replaced.
    const low = await submit({ type: 'limit', limit_price: (ask * 0.9).toFixed(2) });
    await becomes(low.id, 'new');
    const { reply: better } = await call('PATCH', `orders/${low.id}`, {
      limit_price: (ask + 1).toFixed(2),
      qty: '12',
    });
    // A replacement is a new order with its own id, linked by `replaces`; the old one ends as
    // `replaced`.
    expect(better).toMatchObject({ replaces: low.id, qty: '12' });
    await becomes(better.id, 'filled');
    expect(await read(low.id)).toMatchObject({ status: 'replaced', filled_qty: '0' });
    // The limit is a dollar above the ask, yet the order pays only the ask.
    expect((await read(better.id))!.filled_avg_price).toBe(String(ask));
  });

  it('partially fills a large order of an illiquid stock, and cancels the rest', async () => {
    const { id } = await submit({ symbol: 'QUIET', qty: '1000' });
    await becomes(id, 'partially_filled');
    // 204 only confirms the request; the cancellation itself follows later. Shares filled until
    // then are kept, in lots of 100.
    expect((await call('DELETE', `orders/${id}`)).status).toBe(204);
    await becomes(id, 'canceled');
    const filled = Number((await read(id))!.filled_qty);
    expect(filled % 100).toBe(0);
    expect(filled).toBeLessThan(1000);
    expect(await call('DELETE', `orders/${id}`)).toMatchObject({
      status: 422,
      reply: { message: 'order is already in "canceled" state' },
    });
  });

  // A bracket has two legs and the `oto` order one. The stop at 1 lies far below the price, so the
  // take-profit is the leg that fills.
  it.each([
    ['bracket', { stop_loss: { stop_price: '1' } }],
    ['oto', {}],
  ])('closes the position at the take-profit (%s)', async (orderClass, stopLoss) => {
    const { ask } = quoteOf('WILD');
    const parent = await submit({
      symbol: 'WILD',
      order_class: orderClass,
      take_profit: { limit_price: (ask + 0.03).toFixed(2) },
      ...stopLoss,
    });
    expect(parent.legs!.every(({ status }) => status === 'held')).toBe(true);
    await becomes(parent.id, 'filled');
    // Once the parent has filled, an open leg is listed on its own, and a held one is omitted.
    expect((await listOrders('open')).map(({ type, status }) => `${type} ${status}`)).toEqual([
      'limit new',
    ]);
    // The open take-profit already claims all ten shares, so none are left for a second sale.
    const closing = await call('POST', 'orders', order({ symbol: 'WILD', side: 'sell' }));
    expect(closing.reply.message).toContain('insufficient qty available');

    // Moves on in steps of ten seconds until the bid reaches the take-profit, and stops the clock
    // there so that the leg can fill.
    while (quoteOf('WILD').bid < ask + 0.03) time += 10_000;
    await becomes(parent.id, 'filled');
    await expect
      .poll(async () => (await read(parent.id))!.legs!.map(({ status }) => status))
      .toEqual(orderClass === 'bracket' ? ['filled', 'canceled'] : ['filled']);
    expect((await call('GET', 'positions')).reply).toEqual([]);
  });

  it('triggers a stop when the price reaches it', async () => {
    const { trade } = quoteOf('WILD');
    const stop = (trade.price - 0.05).toFixed(2);
    // The account holds no shares, so the triggered sale opens a short position of -10.
    const { id } = await submit({ symbol: 'WILD', side: 'sell', type: 'stop', stop_price: stop });
    await becomes(id, 'new');
    while (quoteOf('WILD').trade.price > Number(stop)) time += 10_000;
    await becomes(id, 'filled');
    const { reply } = await call<object[]>('GET', 'positions');
    expect(reply).toMatchObject([{ qty: '-10', side: 'short' }]);
  });

  it('waits for the regular session by default', async () => {
    // 16:30 in New York, half an hour after the close.
    time = Date.parse('2026-12-16T21:30:00Z');
    const limit = (quoteOf('AAPL').ask + 5).toFixed(2);
    const patient = await submit({});
    const eager = await submit({ type: 'limit', limit_price: limit, extended_hours: true });
    expect(patient.status).toBe('accepted');
    await becomes(eager.id, 'filled');
    // The other order has filled in the meantime, so this one is waiting for the session and isn't
    // merely slow.
    expect((await read(patient.id))!.status).toBe('accepted');
    // One second after the opening at 9:30 in New York.
    time = Date.parse('2026-12-17T14:30:01Z');
    await becomes(patient.id, 'filled');

    const hopeless = await submit({ type: 'limit', limit_price: '1' });
    // The close at 16:00 in New York, when an unfilled day order expires.
    time = Date.parse('2026-12-17T21:00:00Z');
    await becomes(hopeless.id, 'expired');
  });

  it.each([
    [{ symbol: 'NOSUCH' }, 422, 'asset "NOSUCH" not found'],
    [{ symbol: 'BTC-USD' }, 422, 'not found'],
    [{ qty: '0' }, 422, 'qty: expected a number above 0'],
    [{ type: 'limit' }, 422, 'require limit_price'],
    [{ type: 'limit', limit_price: '10.123' }, 422, 'sub-penny increment'],
    [{ extended_hours: true }, 422, 'extended hours order must be'],
    [{ order_class: 'bracket', take_profit: { limit_price: '900' } }, 422, 'bracket orders take 2'],
    [{ qty: '100000' }, 403, 'insufficient buying power'],
    [
      {
        type: 'stop_limit',
        stop_price: '900',
        limit_price: '900',
        order_class: 'oto',
        take_profit: { limit_price: '950' },
      },
      422,
      'need a market or limit order',
    ],
    [{ order_class: 'oto', stop_loss: { stop_price: '5000' } }, 422, 'stop_loss.stop_price must'],
  ])('rejects %j', async (terms, status, message) => {
    const answer = await call('POST', 'orders', order(terms));
    expect(answer.status).toBe(status);
    expect(answer.reply.message).toContain(message);
    // A rejected order must leave no trace, unlike one that is accepted first and turned down
    // later.
    expect(await listOrders()).toEqual([]);
  });

  it('rejects an order that could trade against another one of the account', async () => {
    const high = order({ side: 'sell', type: 'limit', limit_price: '900' });
    const low = order({ type: 'limit', limit_price: '1' });
    // This open buy order is what blocks the short sale, so it has to be canceled before the next
    // part.
    const waiting = await submit(low);
    const short = await call('POST', 'orders', high);
    expect(short.reply.message).toContain('cannot open a short sell');
    await call('DELETE', `orders/${waiting.id}`);
    await becomes(waiting.id, 'canceled');

    const { id } = await submit({});
    await becomes(id, 'filled');
    await submit(high);
    // With ten shares held, the sale at 900 is allowed and stays open. A market buy could meet it,
    // which a buy order limited to 1 can't.
    expect((await call('POST', 'orders', order({}))).reply.message).toContain('wash trade');
    expect((await call('POST', 'orders', low)).status).toBe(200);
  });

  it('may reject an order or a replacement after accepting it', async () => {
    alpaca.rejectNext();
    await becomes((await submit({})).id, 'rejected');

    // After hours the order stays `accepted`, a status in which it can't be replaced; it becomes
    // `new` at the next opening.
    time = Date.parse('2026-12-16T21:30:00Z');
    const { id } = await submit({ type: 'limit', limit_price: '1' });
    const early = await call('PATCH', `orders/${id}`, { limit_price: '2' });
    expect(early.reply.message).toContain('cannot replace order in accepted status');
    time = Date.parse('2026-12-17T14:30:01Z');
    await becomes(id, 'new');
    alpaca.rejectNext();
    const change = await call('PATCH', `orders/${id}`, { limit_price: '2' });
    await becomes(change.reply.id, 'rejected');
    // A rejected replacement leaves the old order working, with its old limit.
    expect(await read(id)).toMatchObject({ status: 'new', limit_price: '1' });
  });

  it('rejects wrong API keys', async () => {
    // Bypasses `call`, which would add the right keys.
    const response = await fetch(`${alpaca.url}/v2/account`);
    expect(response.status).toBe(401);
  });

  it('fails on request, even after accepting the order', async () => {
    // The failures queue up and are used one per request: the first order gets the 429, `unheard`
    // the hang and `lost` the lost answer.
    alpaca.failNext({ status: 429, body: '{"message": "too many requests."}' });
    alpaca.failNext('hang');
    alpaca.failNext('lost answer');
    expect((await call('POST', 'orders', order({}))).status).toBe(429);
    for (const name of ['unheard', 'lost']) {
      const answer = call('POST', 'orders', order({ client_order_id: name }), 300);
      await expect(answer).rejects.toThrow('timeout');
    }
    // Both requests timed out alike, but only the lost answer belongs to an order that was placed.
    // A client can tell them apart by looking up its `client_order_id`.
    expect(await listOrders()).toMatchObject([{ client_order_id: 'lost' }]);

    const error = { status: 504, body: '{"message":"timeout"}', isCarriedOut: true };
    // The filter lets the POST below pass and saves the failure for the DELETE, which is carried
    // out despite its status 504.
    alpaca.failNext(error, ({ method }) => method === 'DELETE');
    const { id } = await submit({ type: 'limit', limit_price: '1' });
    expect(await call('DELETE', `orders/${id}`)).toMatchObject({
      status: 504,
      reply: { message: 'timeout' },
    });
    await becomes(id, 'canceled');
  });
});
