/*
 * Serves the trading API over HTTP as a thin layer: handlers pass the path and body to the desk or
 * account and write the result as JSON. Lists are computed anew from the desk's arrays on each
 * request, without changing them. Failures are thrown, and one error handler at the end turns them
 * into the API's error format.
 */
import { json, Router, type ErrorRequestHandler, type Request, type RequestHandler } from 'express';
import type { Account } from './account';
import { AlpacaError } from './errors';
import { isOpen, writeOrder, type Fill, type Order } from './orders';
import type { TradingDesk } from './trading-desk';

export interface KeyPair {
  keyId: string;
  secretKey: string;
}

const maxOrders = 500;
const maxFills = 100;

const readQuery = ({ originalUrl }: Request) => new URLSearchParams(originalUrl.split('?')[1]);

/** When what is listed may have happened. */
const readPeriod = (query: URLSearchParams) => ({
  after: Date.parse(query.get('after') ?? '1970-01-01'),
  until: Date.parse(query.get('until') ?? '9999-01-01'),
});

function listOrders(orders: Order[], request: Request): Record<string, unknown>[] {
  const query = readQuery(request);
  const status = query.get('status') ?? 'open';
  if (!['open', 'closed', 'all'].includes(status)) {
    throw new AlpacaError(422, 40010001, `invalid status: ${status}`);
  }
  const { after, until } = readPeriod(query);
  const nested = query.get('nested') === 'true';
  // A set, as the next step asks whether a leg's parent matches too. With a filled entry and a
  // working leg, `open` matches only the leg, which is then listed by itself even when nested.
  const matching = new Set(
    orders.filter(
      (order) =>
        (status === 'all' || isOpen(order) === (status === 'open')) &&
        // A held leg is listed only inside its parent.
        !(status === 'open' && order.status === 'held') &&
        order.submittedAt > after &&
        order.submittedAt < until,
    ),
  );
  const listed = [...matching]
    // A leg is rolled up when its parent is in the list too; otherwise it stands alone.
    .filter((order) => !nested || !order.parent || !matching.has(order.parent))
    .map((order) => writeOrder(order, nested));
  if (query.get('direction') !== 'asc') listed.reverse();
  // Cut only after reversing, so the limit keeps the end of the desk's list unless `asc` is asked
  // for. Legs inside a parent don't count towards it.
  return listed.slice(0, Math.min(maxOrders, Number(query.get('limit') ?? 50)));
}

/** Newest first. A page begins after the fill that the last one has ended with. */
function listFills(fills: Fill[], request: Request): Record<string, unknown>[] {
  const query = readQuery(request);
  const { after, until } = readPeriod(query);
  const size = Math.min(maxFills, Number(query.get('page_size') ?? maxFills));
  // The ID holds the fill's index in the full list, and the filter reads by the same index. Both
  // need the list whole and in its original order, so reversing comes last.
  const listed = fills
    .map(({ order, quantity, price, time }, index) => ({
      id: `${time}::${index}`,
      activity_type: 'FILL',
      transaction_time: new Date(time).toISOString(),
      order_id: order.id,
      symbol: order.symbol,
      side: order.side,
      qty: String(quantity),
      price: String(price),
    }))
    .filter((_, index) => fills[index]!.time > after && fills[index]!.time < until)
    .reverse();
  // An absent or unknown token gives -1, which becomes 0, the first page. A token found at index
  // 99 starts the next page at 100.
  const start = listed.findIndex(({ id }) => id === query.get('page_token')) + 1;
  return listed.slice(start, start + size);
}

function checkKeys({ keyId, secretKey }: KeyPair): RequestHandler {
  return (request, _response, next) => {
    const isRight =
      request.get('APCA-API-KEY-ID') === keyId && request.get('APCA-API-SECRET-KEY') === secretKey;
    if (!isRight) throw new AlpacaError(401, 40110000, 'request is not authorized');
    next();
  };
}

/**
 * Express recognises an error handler by its four parameters, so the unused `_next` has to stay.
 */
const answerError: ErrorRequestHandler = (error: Error, _request, response, _next) => {
  if (error instanceof AlpacaError) {
    const { status, code, message, details } = error;
    response.status(status).json({ code, message, ...details });
  } else if (error instanceof SyntaxError) {
    response.status(400).json({ code: 40010000, message: 'request body format is invalid' });
  } else {
    console.error('The trading stand-in failed:', error);
    response.status(500).json({ code: 50010000, message: error.message });
  }
};

/**
 * The order of registration matters. Keys are checked before the body is parsed, so a request
 * without them gets 401 even for an unknown path. The catch-all follows the routes, and the error
 * handler comes last to receive what they throw.
 */
export function tradingRoutes(desk: TradingDesk, account: Account, keys: KeyPair): Router {
  const router = Router();
  router.use(checkKeys(keys));
  router.use(json());
  router.get('/v2/account', (_request, response) => {
    response.json(account.writeAccount());
  });
  router.get('/v2/positions', (_request, response) => {
    response.json(account.writePositions());
  });
  router.get('/v2/account/activities/FILL', (request, response) => {
    response.json(listFills(desk.fills, request));
  });
  router.get('/v2/orders', (request, response) => {
    response.json(listOrders(desk.orders, request));
  });
  router.post('/v2/orders', (request, response) => {
    response.json(writeOrder(desk.submit(request.body), true));
  });
  router.get('/v2/orders/:id', (request, response) => {
    response.json(writeOrder(desk.find(request.params.id), true));
  });
  router.patch('/v2/orders/:id', (request, response) => {
    response.json(writeOrder(desk.replace(request.params.id, request.body), true));
  });
  router.delete('/v2/orders/:id', (request, response) => {
    // The 204 says that the request was taken, not that the order has ended: it may stay
    // `pending_cancel` and still fill.
    desk.cancel(request.params.id);
    response.status(204).end();
  });
  router.use((request) => {
    throw new AlpacaError(404, 40410000, `endpoint not found: ${request.path}`);
  });
  router.use(answerError);
  return router;
}
