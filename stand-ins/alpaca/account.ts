/*
 * Values a portfolio at the market's current prices and writes it as the account and position
 * replies of the trading API. Prices are looked up on each call for the time that `now` returns,
 * so the results follow the clock without any update. The state kept here is the current day, the
 * equity at the previous close and the day's deposits. `noteDay` has to run after the date changes
 * and before that day's trades or deposits, because it values the holdings it finds.
 */
import { etDateOf } from '../../app/shared/market-time';
import { findAlpacaAsset, type Market } from '../market-feed';
import type { Portfolio, Position } from './portfolio';

/** Margin accounts have 2:1 buying power. */
const multiplier = 2;

interface AccountOptions {
  accountNumber?: string;
  market: Market;
  portfolio: Portfolio;
  now: () => number;
}

const money = (value: number) => value.toFixed(2);

/** The portfolio at market prices, in the API's format, with the fields that the app reads. */
export function createAccount({
  accountNumber = 'PA3LOCAL0001',
  market,
  portfolio,
  now,
}: AccountOptions) {
  let lastEquity = portfolio.cash;
  let date = etDateOf(now());
  /** Today's deposits. */
  let adjustments = 0;

  // The symbol must be one that the market knows; the assertion hides a failed search from the
  // type checker.
  function quoteOf(symbol: string) {
    return market.quote(findAlpacaAsset(market, symbol)!, now());
  }

  // Negative for a short position, whose quantity is below zero.
  function valueOf({ symbol, quantity }: Position): number {
    return quantity * quoteOf(symbol).trade.price;
  }

  // Shorts lower the equity but use up buying power like longs. With 70,000 in cash and 30,000 in
  // stock, equity is 100,000 and power 2 × 100,000 - 30,000 = 170,000. Losses can't push the power
  // below 0.
  function value() {
    const values = [...portfolio.positions.values()].map(valueOf);
    const equity = values.reduce((sum, one) => sum + one, portfolio.cash);
    const used = values.reduce((sum, one) => sum + Math.abs(one), 0);
    return { equity, power: Math.max(0, multiplier * equity - used) };
  }

  return {
    buyingPower: () => value().power,

    /** At the start of a day, saves the equity at the last regular close. */
    noteDay(): void {
      const today = etDateOf(now());
      if (today === date) return;
      date = today;
      // Without a finished session to take the close from, the latest trade price stands in.
      lastEquity = [...portfolio.positions.values()].reduce((sum, { symbol, quantity }) => {
        const { session, trade } = quoteOf(symbol);
        return sum + quantity * (session?.close ?? trade.price);
      }, portfolio.cash);
      adjustments = 0;
    },

    deposit: (amount: number): void => {
      portfolio.deposit(amount);
      // Counted apart from the equity, so that a deposit can be told from a gain.
      adjustments += amount;
    },

    writeAccount(): Record<string, unknown> {
      const { equity, power } = value();
      return {
        id: '7f1cbb0e-5d0a-4c52-8f0e-0b6d3c9a1e55',
        account_number: accountNumber,
        status: 'ACTIVE',
        currency: 'USD',
        cash: money(portfolio.cash),
        portfolio_value: money(equity),
        equity: money(equity),
        last_equity: money(lastEquity),
        intraday_adjustments: money(adjustments),
        buying_power: money(power),
      };
    },

    writePositions(): Record<string, unknown>[] {
      return [...portfolio.positions.values()].map((position) => {
        // The signed quantity makes the profit right for shorts: -10 shares sold at 100 and now at
        // 90 are worth -900, and -900 - (-1000) = 100.
        const { symbol, quantity, averagePrice } = position;
        const { trade, previousClose } = quoteOf(symbol);
        return {
          symbol,
          exchange: 'NASDAQ',
          asset_class: 'us_equity',
          qty: String(quantity),
          side: quantity > 0 ? 'long' : 'short',
          avg_entry_price: String(Number(averagePrice.toFixed(4))),
          market_value: money(valueOf(position)),
          current_price: String(trade.price),
          unrealized_pl: money(valueOf(position) - quantity * averagePrice),
          unrealized_intraday_pl: money(quantity * (trade.price - previousClose)),
        };
      });
    },
  };
}

export type Account = ReturnType<typeof createAccount>;
