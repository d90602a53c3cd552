import { listedStocks } from '../market-feed';
import type { Market } from './market';

/** The fields that identify a contract. `exchange` is the one on which it is listed. */
export interface Contract {
  conId: number;
  symbol: string;
  secType: string;
  exchange: string;
  currency: string;
  localSymbol: string;
  tradingClass: string;
  expiry?: string;
  right: string;
  /** Empty for 1. */
  multiplier?: number;
}

/** Puts the fields in the order in which they tell the contracts below apart. */
function define(
  [symbol, secType, exchange, currency]: [string, string, string, string],
  price: number,
  more: Pick<Contract, 'conId'> & Partial<Contract>,
): Contract & { price: number } {
  const names = { localSymbol: symbol, tradingClass: symbol, right: '?' };
  return { symbol, secType, exchange, currency, price, ...names, ...more };
}

/** Contracts that aren't US shares, by the name that the market and the tests have for them. */
const others: Record<string, ReturnType<typeof define>> = {
  'AAPL in Toronto': define(['AAPL', 'STK', 'NEOE', 'CAD'], 38.2, { conId: 532640894 }),
  // The ticker of another company in New York.
  'IBTA in London': define(['IBTA', 'STK', 'LSEETF', 'USD'], 5.95, { conId: 280290570 }),
  'AAPL call': define(['AAPL', 'OPT', '', 'USD'], 12.5, {
    conId: 712345671,
    localSymbol: 'AAPL  270115C00300000',
    expiry: '20270115',
    right: 'C',
    multiplier: 100,
  }),
  'AAPL put': define(['AAPL', 'OPT', '', 'USD'], 3.1, {
    conId: 712345672,
    localSymbol: 'AAPL  270115P00250000',
    expiry: '20270115',
    right: 'P',
    multiplier: 100,
  }),
  'ES future': define(['ES', 'FUT', 'CME', 'USD'], 6890.25, {
    conId: 649180695,
    localSymbol: 'ESH7',
    expiry: '20270319',
    multiplier: 50,
  }),
  'dollars in shekels': define(['USD', 'CASH', 'IDEALPRO', 'ILS'], 3.65, {
    conId: 44495102,
    localSymbol: 'USD.ILS',
  }),
  'AAPL spread': define(['AAPL', 'BAG', 'SMART', 'USD'], 9.4, { conId: 28812380 }),
  'Treasury bond': define(['US-T', 'BOND', '', 'USD'], 101.2, {
    conId: 298765432,
    localSymbol: 'US-T 4 1/4 11/15/34',
    expiry: '20341115',
  }),
};

/** The contracts that an order for a combination buys, one of each. */
const combinations: Record<string, string[]> = { 'AAPL spread': ['AAPL call', 'AAPL put'] };

export const partsOf = (name: string): string[] => combinations[name] ?? [];

const namesById = new Map(Object.entries(others).map(([name, { conId }]) => [conId, name]));

export const nameOf = (conId: number): string | undefined => namesById.get(conId);

/** A stable contract id per symbol. */
export function contractIdOf(symbol: string): number {
  let id = 7;
  for (const letter of symbol) id = (id * 31 + letter.charCodeAt(0)) % 900_000_000;
  namesById.set(id, symbol);
  return id;
}

// A restarted Gateway still knows the contracts of the day's fills.
listedStocks.forEach(contractIdOf);

export const contractOf = (name: string): Contract =>
  others[name] ??
  define([name, 'STK', 'NASDAQ', 'USD'], 0, { conId: contractIdOf(name), tradingClass: 'NMS' });

/** The messages about orders and fills have the exchange that the order was sent to. */
export const routedContractOf = (name: string) => ({ ...contractOf(name), exchange: 'SMART' });

/** The value of a quantity of 1 at a price of 1. Bonds are priced in percent. */
export function multiplierOf(name: string): number {
  const { secType, multiplier = 1 } = contractOf(name);
  return secType === 'BOND' ? 0.01 : multiplier;
}

const dollars: Record<string, number> = { CAD: 0.72, EUR: 1.16, ILS: 1 / 3.65 };

/** Dollars for one unit of a currency. */
export const dollarsFor = (currency: string) => dollars[currency] ?? 1;

/** Dollars for one unit of the contract's currency. */
export const exchangeRateOf = (name: string) => dollarsFor(contractOf(name).currency);

type Sought = Pick<Contract, 'conId' | 'symbol' | 'currency'>;

/** The names of the contracts that a client may mean: by id, or the shares of that symbol. */
export function findContracts(
  { conId, symbol, currency }: Sought,
  isTraded: (name: string) => boolean,
): string[] {
  if (conId) return [nameOf(conId)].filter((name) => name !== undefined);
  const isMeant = (name: string) => {
    const one = contractOf(name);
    return one.secType === 'STK' && one.symbol === symbol && one.currency === currency;
  };
  return [symbol, ...Object.keys(others)].filter((name) => isMeant(name) && isTraded(name));
}

/** Adds fixed prices of the other contracts to a market of US shares. */
export function withOtherContracts(market: Market): Market {
  return {
    bars: (...request) => market.bars(...request),
    quote(name, now) {
      const price = others[name]?.price;
      const quote = market.quote(name, now);
      if (quote || price === undefined) return quote;
      const previousClose = Number((price * 0.96).toFixed(2));
      const prices = { last: price, bid: price, ask: price, regularPrice: price, previousClose };
      return { ...prices, volume: 1000, tradedAt: now };
    },
  };
}
