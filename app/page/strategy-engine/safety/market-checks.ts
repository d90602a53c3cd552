/*
 * Checks that the prices a strategy would act on exist, still flow and are recent. The generator
 * goes from the presence of a price and bars to the state of the streams and ends with the age of
 * the last update. The first two checks also run without a context and then block; the rest need
 * one. The age leads to at most one finding, chosen by two limits and the offset of the computer's
 * clock.
 */
import { normalizeSymbol } from '../../../shared/symbols';
import { OLD_AFTER_SECONDS, readPriceAgeSeconds, STALE_AFTER_SECONDS } from '../price-age';
import { moneyText } from '../money-text';
import { blocker, countOf, pass, warning, type CheckList } from './checks';

export const marketChecks: CheckList = function* ({ strategy, context, now }) {
  // A missing context, a null price and a price of 0 all lead to the blocker.
  if (context?.price) {
    yield pass(
      'market-price-ready',
      'Current price available',
      `${context.symbol} last price is ${moneyText(context.price)}.`,
    );
  } else {
    yield blocker(
      'market-no-price',
      'The system cannot preview or validate live order risk without a current price.',
      'Wait for a fresh quote or choose another symbol.',
    );
  }
  if (context && context.bars.length > 0) {
    const { loadedBarSizes } = context.runtime;
    // Joining an empty list gives an empty text, so the bar size of the chart is named instead.
    const sizes = loadedBarSizes.join(', ') || context.session.chartBarSize;
    yield pass(
      'market-bars-ready',
      'Strategy bars loaded',
      `${countOf(context.bars.length, 'bar')} loaded. Intervals: ${sizes}.`,
    );
  } else {
    yield blocker(
      'market-no-bars',
      'The strategy has no candle history to evaluate entries, exits, VWAP, or indicators.',
      'Load chart data before enabling LIVE.',
    );
  }
  if (!context) return;

  const { isStreaming, source } = context.realtime;
  if (isStreaming) {
    yield pass('market-stream-ready', 'Realtime stream active', `Feed source: ${source}.`);
  } else {
    yield blocker(
      'market-stream-inactive',
      'LIVE mode requires an active market data stream, not a stale snapshot.',
      'Wait for the feed to reconnect or keep the strategy in Manual mode.',
    );
  }
  // Stops at the first symbol in error, so the blocker names just one. A symbol without an entry
  // in the context doesn't count as interrupted.
  const interrupted = strategy.contextSymbols?.find(
    (symbol) => context.symbols[normalizeSymbol(symbol)]?.symbolSnapshot.status === 'error',
  );
  if (interrupted) {
    yield blocker(
      'market-other-stream-inactive',
      `The strategy also reads ${interrupted}, whose price is from before an outage.`,
      "Wait for the feed to reconnect. Exits aren't held back.",
    );
  }
  const age = readPriceAgeSeconds(context, now);
  if (age === null) return;
  const detail = `Last update was ${age}s ago.`;
  const clockAheadSeconds = context.account.clockAheadSeconds ?? 0;
  // Has to come before the plain stale test, which would match as well. With an age of 181s and a
  // clock 180s ahead, the user is told to set the clock instead of waiting for a tick.
  if (age > STALE_AFTER_SECONDS && clockAheadSeconds > OLD_AFTER_SECONDS) {
    yield blocker(
      'market-clock-fast',
      `It is ${clockAheadSeconds}s ahead of the broker's, so current prices look old.`,
      "Set the computer's date and time.",
    );
  } else if (age > STALE_AFTER_SECONDS) {
    yield blocker(
      'market-data-stale-blocker',
      detail,
      'Wait for a fresh tick before enabling LIVE.',
    );
  } else if (age > OLD_AFTER_SECONDS) {
    yield warning(
      'market-data-stale-warning',
      'Market data may be stale',
      detail,
      'Confirm the feed is updating before enabling LIVE.',
    );
  } else {
    yield pass('market-data-fresh', 'Fresh market data', detail);
  }
};
