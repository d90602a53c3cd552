/** What a person does who follows the screen: for each text that advises something, by its key. */
import { texts } from '../../../app/page/foundation/i18n/texts';
import { PAIR, SYMBOLS } from '../day/symbols';
import type { DayWindow } from '../page';
import type { Person } from './person';

interface Advice {
  person: Person;
  window: DayWindow;
  /** As the screen shows it. */
  text: string;
}

/** Returns whether the ticket's order is to be sent then. */
type Follow = (advice: Advice) => boolean | Promise<boolean>;

const SOON_MS = 10_000;

const symbolIn = (text: string) => [...SYMBOLS, PAIR].find((symbol) => text.includes(symbol))!;
const figuresIn = (text: string) =>
  (text.match(/\d[\d,]*(\.\d+)?/g) ?? []).map((figure) => Number(figure.replaceAll(',', '')));

/** Returns the orders whose prices the text names. */
const ordersIn = ({ window, text }: Advice) =>
  window
    .listOrders()
    .filter(({ auxPrice, lmtPrice }) => figuresIn(text).includes(auxPrice || lmtPrice || NaN));

const sendAtMarket: Follow = ({ window }) =>
  window.enter({ orderType: 'market', locksPrice: false });

const enterNamed: Follow = ({ window, text }) => window.enter({ quantity: figuresIn(text)[0]! });

/** Closes the shares that the text names, as far as they are still held. */
async function closeNamed({ person, window, text }: Advice): Promise<boolean> {
  const symbol = symbolIn(text);
  const position = window.describePositions().find((one) => one.symbol === symbol);
  const held = Math.trunc(position?.quantity ?? 0);
  if (held === 0) return false;
  window.selectSymbol(symbol);
  await person.look();
  const quantity = Math.min(figuresIn(text)[0]!, Math.abs(held));
  const side = held > 0 ? 'sell' : 'buy';
  return window.enter({ side, quantity, orderType: 'market', locksPrice: false });
}

async function tryAgain({ person }: Advice): Promise<boolean> {
  await person.look(SOON_MS);
  return true;
}

/** Sends the edited order as a new one, less what has filled. */
async function sendAnew({ person, window }: Advice, filled = 0): Promise<boolean> {
  const { editedId, symbol, quantity } = window.readTicket() ?? {};
  if (!editedId || !symbol || !quantity) return false;
  const order = window.listOrders().find(({ orderId }) => String(orderId) === editedId);
  if (order) person.cancel(window, order, { isAdvised: true });
  await person.look(SOON_MS);
  window.selectSymbol(symbol);
  await person.look();
  return window.enter({ quantity: quantity - filled });
}

const sendRest: Follow = (advice) => sendAnew(advice, figuresIn(advice.text)[0]);

const advice = {
  // The ticket, before the order is sent.
  'tradingOrders.onlyOneStands': sendAtMarket,
  'tradingOrders.triggerPassed': sendAtMarket,
  'tradingOrders.opensBeside': ({ window }) => window.enter({ orderType: 'limit' }),
  'tradingOrders.stopPassed': ({ window }) => window.enter({ pricePercent: 0 }),
  'tradingOrders.turnsShort': enterNamed,
  'tradingOrders.turnsLong': enterNamed,
  'tradingOrders.turnsInTwo': enterNamed,
  'tradingOrders.closesBeside'(named) {
    for (const order of ordersIn(named)) named.person.cancel(named.window, order);
    return tryAgain(named);
  },
  // What became of an order or a change.
  async 'tradingOrders.exitsPassed'(named) {
    const { person, window } = named;
    for (const exit of ordersIn(named)) {
      const isBelow = (exit.role === 'stop-loss') === (exit.action === 'SELL');
      const entry = window.listOrders().find(({ orderId }) => orderId === exit.parentId);
      const entryPrice = entry?.lmtPrice ?? 0;
      const isPassed = isBelow === (exit.auxPrice || exit.lmtPrice || 0) > entryPrice;
      const price = entryPrice * (isBelow ? 0.99 : 1.01);
      if (price && isPassed) await person.edit(window, exit, { price });
    }
    return false;
  },
  EXITS_IN_THE_WAY: sendAtMarket,
  ALPACA_ORDER_ON_ITS_WAY: tryAgain,
  ALPACA_CHANGE_UNDER_WAY: tryAgain,
  ALPACA_STILL_FILLS: tryAgain,
  ALPACA_WAITS_FOR_OPEN: sendAnew,
  ALPACA_NOT_CHANGEABLE: sendAnew,
  ALPACA_CANCEL_SLOW: sendAnew,
  ALPACA_ORDER_GONE: sendAnew,
  ALPACA_PARTLY_FILLED: sendRest,
  ALPACA_FILLED_DURING_CHANGE: sendRest,
  // The notices above the chart.
  'portfolio.refused.fillTicket': ({ window }) => window.fillTicketAgain(),
  'portfolio.refused.jumpedOver': closeNamed,
  'strategyApprovals.exitNotSent': closeNamed,
} satisfies Partial<Record<keyof typeof texts, Follow>>;

const isText = (key: keyof typeof advice, text: string) =>
  texts[key].en.split(/\{\{.*?\}\}/).every((words) => text.includes(words));

/** Does what the screen says, until the ticket has an order that is to be sent. Returns whether it has. */
export async function followAdvice(
  person: Person,
  window: DayWindow,
  shown: readonly string[],
): Promise<boolean> {
  for (const text of shown) {
    const key = (Object.keys(advice) as (keyof typeof advice)[]).find((one) => isText(one, text));
    if (!key || !(await advice[key]({ person, window, text }))) continue;
    await person.look();
    return true;
  }
  return false;
}
