/*
 * Serves a simulated market through the interface of a market data provider, both as historical
 * bars and as a live stream. Both read the day's clock, so history ends at the simulated present,
 * and the stream ticks as that clock moves. Feed faults act here: 'away' makes histories fail,
 * 'late' delays live prices, and each other fault drops them. `onPrice` is told of a price just
 * before the server gets it.
 */
import type { MarketDataProvider, RealtimeStreamHandlers } from '../../../app/market_data';
import { createEmptyPayload } from '../../../app/market_data/historical-payloads';
import { reportOn } from '../../../app/market_data/providers/self-report';
import { barSizeToSeconds } from '../../../app/shared/bar-sizes';
import type { HistoricalBarsRequest } from '../../../app/shared/historical-bars';
import { etToInstant } from '../../../app/shared/market-time';
import { barClockWindow, REGULAR_SESSION } from '../../../app/shared/session-window';
import { normalizeSymbol } from '../../../app/shared/symbols';
import { isRegularSession } from '../../../app/shared/trading-calendar';
import { TICK_MS, type Market } from './market';
import type { ClockGlobals } from '../world/clock';

const LATE_MS = 20_000;

/** Hears of each price that the server has received live. `tradedAt` may be a while ago. */
type OnPrice = (symbol: string, price: number, tradedAt: number) => void;

/** Passes the day's market to a server, in the place of Yahoo Finance. */
export function createDayProvider(
  market: Market,
  time: ClockGlobals,
  onPrice: OnPrice,
): MarketDataProvider {
  return {
    id: 'yf',
    label: 'YF',
    capabilities: ['realtime', 'historical', 'delayed'],
    dataMode: 'realtime',
    dataDelay: 0,

    health() {
      return reportOn(this);
    },

    async getHistoricalBars(request: HistoricalBarsRequest) {
      const { barSize = '', startDate = '', endDate = '', extendedHours = false } = request;
      const now = time.Date.now();
      if (market.findFeedFault(now) === 'away') throw new Error('YF can’t be reached.');
      const symbol = normalizeSymbol(request.symbol);
      const hours = barClockWindow(symbol, barSize, extendedHours);
      // The market's periods include their end, so a millisecond is taken off. Otherwise a trade
      // at exactly 16:00 would open one more bar.
      const period = {
        from: etToInstant(startDate, request.startTime || hours.startTime)!,
        to: etToInstant(endDate, request.endTime || hours.endTime)! - 1,
      };
      // Times compare as text. A window that opens before the regular session keeps its early and
      // late bars; otherwise only regular ones pass.
      const hasAllHours = hours.startTime < REGULAR_SESSION.sessionStart;
      const data = market
        .barsOf(symbol, barSizeToSeconds(barSize) ?? 60, period, now)
        .filter(({ date }) => hasAllHours || isRegularSession(date));
      return {
        ...createEmptyPayload(request, data.length > 0 ? '' : 'YF returned no bars.'),
        data,
        count: data.length,
        timestamp: new Date(now).toISOString(),
      };
    },

    createRealtimeStream: (handlers) => createStream(market, time, onPrice, handlers),
  };
}

/**
 * The clock's own `Date` and timers shadow the global ones here, so nothing in the stream depends
 * on real time.
 */
function createStream(
  market: Market,
  { Date, setTimeout, clearTimeout }: ClockGlobals,
  onPrice: OnPrice,
  { onMessage }: RealtimeStreamHandlers,
) {
  const symbols = new Set<string>();
  let timer: unknown = null;
  let lastArrival = 0;

  /** In order, also when late prices end. */
  function deliver(delayMs: number, arrive: () => void): void {
    // No price may overtake an earlier one. If one from 12:00:00 is due at 12:00:20 and the fault
    // then ends, the price of 12:00:10 also waits until 12:00:20.
    lastArrival = Math.max(lastArrival, Date.now() + delayMs);
    if (lastArrival <= Date.now()) arrive();
    else setTimeout(arrive, lastArrival - Date.now());
  }

  // Each timer sets the next one, aimed at a full multiple of `TICK_MS`: 3,400 ms after one, it
  // waits 6,600 ms.
  function next(): void {
    const now = Date.now();
    timer = setTimeout(
      () => {
        const time = Math.floor(Date.now() / TICK_MS) * TICK_MS;
        const fault = market.findFeedFault(time);
        // Late prices still go out, with a delay. With any other fault, the list is empty and this
        // tick's prices are lost to the stream.
        for (const symbol of fault && fault !== 'late' ? [] : symbols) {
          if (!market.isTrading(symbol, time)) continue;
          const trade = market.tradeAt(symbol, time);
          const prevClose = market.previousClose(symbol, time);
          const last_price = trade.close;
          deliver(fault ? LATE_MS : 0, () => {
            // Checked on arrival, since the stream may have been stopped or the symbol dropped
            // while the price was under way.
            if (timer === null || !symbols.has(symbol)) return;
            onPrice(symbol, last_price, time);
            onMessage({
              type: 'tick',
              symbol,
              ...trade,
              last_price,
              prevClose,
              aggregateBar: true,
            });
          });
        }
        next();
      },
      TICK_MS - (now % TICK_MS),
    );
  }

  return {
    isRunning: () => timer !== null,
    start(): void {
      // A second start must not begin a second chain of timers, which would send each price twice.
      if (timer === null) next();
    },
    subscribe(symbol: string): void {
      symbols.add(normalizeSymbol(symbol));
      onMessage({ type: 'subscribed', symbol });
    },
    unsubscribe: (symbol: string) => void symbols.delete(normalizeSymbol(symbol)),
    stop(): void {
      clearTimeout(timer);
      // Null marks the stream as stopped, which also silences late prices still waiting, and lets
      // `start` begin anew.
      timer = null;
    },
  };
}
