/*
 * Checks the whole safety report against a table of expected findings, then its score, its
 * thresholds and which blockers apply to an exit. reportOn builds a report from a healthy match,
 * so a test names only what it changes. The first test combines several prepared reports to cover
 * the table; the later ones vary one or two figures around a limit. findBlockers is called with
 * false for an entry and true for an exit, and the exit cases show that a position can still be
 * closed.
 */
import { describe, expect, test } from 'vitest';
import type { ClientStrategyDefinition } from '../../../shared/client-strategies';
import { makeMatch, completeDefinition, type Match } from '../fixtures/make-match';
import { buildPreLiveSafetyReport, findBlockers } from './safety-report';

/**
 * Taken from the function's signature, so a change to its input shows up here as a type error.
 */
type Input = Parameters<typeof buildPreLiveSafetyReport>[0];
type Context = NonNullable<Input['context']>;

/**
 * The moment from which price ages count: reportOn sets now to this time plus the age, so no test
 * depends on the real clock.
 */
const time = '2026-03-02T15:01:00.000Z';
/**
 * The source is "user" because "default" would add a warning to every report built on these
 * limits.
 */
const limits = { maxDailyLoss: 200, maxTradesPerDay: 5, updatedAt: null, source: 'user' } as const;
/**
 * Well within the limits above, with 1 of 5 trades and a loss of 50 out of 200, so the daily
 * checks pass unless a test changes a figure.
 */
const runtime = {
  liveTradesToday: 1,
  strategyDailyPnlToday: -50,
  executionHistoryLoaded: true,
  overlapCooldownSeconds: 60,
};

/** Reports on a strategy that may trade; `ageSeconds` is the age of its last price. */
function reportOn(
  match: Match = {},
  {
    ageSeconds = 0,
    account = {},
    ...changes
  }: Partial<Input> & {
    ageSeconds?: number;
    account?: Partial<Context['account']>;
  } = {},
) {
  const run = makeMatch({ time, ...match });
  // Merges the changes into a copy, so a test can set one account figure, keep the others and
  // leave the fixture untouched.
  const context = { ...run.context, account: { ...run.context.account, ...account } };
  // The remaining changes are spread last and replace whole inputs. A riskRuntime passed by a test
  // must therefore be complete, which is why the tests spread runtime into theirs.
  return buildPreLiveSafetyReport({
    strategy: run.strategy,
    context,
    run,
    riskLimits: limits,
    riskRuntime: runtime,
    now: Date.parse(time) + ageSeconds * 1000,
    ...changes,
  });
}

/**
 * These are the four figures that isAccountKnown looks at. If one of them stayed finite, the
 * account would count as reported and its blocker would be missing.
 */
const nothing = {
  buyingPower: null,
  netLiquidation: null,
  availableFunds: null,
  cashBalance: null,
};
/**
 * Splits the definition so that the entry can be altered on its own and other tests can supply an
 * entry of their own.
 */
const { entry, ...withoutEntry } = completeDefinition;
/**
 * Collects many problems in one match: a short position, a symbol the strategy isn't saved for, a
 * paused status, a blank trigger, a disabled entry and overnight holding. Both exits are disabled
 * but described in words, which a preview without an order accepts as managed by code.
 */
const troubled = makeMatch({
  position: -5,
  symbol: 'MSFT',
  strategy: { symbols: ['aapl', 'tsla'], contextSymbols: ['SPY'], status: 'paused' },
  definition: {
    trigger: { summary: ' ' },
    entry: { ...entry, enabled: false, quantity: 5 },
    stopLoss: { enabled: false, summary: 'Exits below the opening range.' },
    takeProfit: { enabled: false, summary: 'Sells half at 2R.' },
    holdingPeriod: { allowOvernight: true },
  },
});
/**
 * Makes both daily checks block as loading, whatever the trade count and result say.
 */
const historyIsMissing = { ...runtime, executionHistoryLoaded: false };

/**
 * Together these reports must yield every finding in the table below. One has default limits, one
 * lacks nearly all input and one uses the troubled match. "spent" sits exactly on both daily
 * limits, with no buying power and a price 46s old. "early" combines an old price with a fast
 * clock. "small" has a buying power of 999.5 against a cash of 1,000, so it just falls short.
 */
const reports = {
  whole: reportOn(
    {},
    { riskLimits: { ...limits, source: 'default' }, account: { dailyPnL: 12.345 } },
  ),
  bare: buildPreLiveSafetyReport({
    strategy: { id: 's', status: 'paused' },
    context: null,
    run: null,
    riskLimits: null,
    riskRuntime: { ...runtime, overlapCooldownSeconds: 0 },
  }),
  troubled: buildPreLiveSafetyReport({
    strategy: troubled.strategy,
    context: {
      ...troubled.context,
      account: { ...troubled.context.account, ...nothing },
      openOrders: [{}, {}] as Context['openOrders'],
      realtime: { ...troubled.context.realtime, isStreaming: false },
      symbols: { SPY: { symbolSnapshot: { status: 'error' } } } as unknown as Context['symbols'],
    },
    run: { ...troubled, compilationError: 'Unexpected token.' },
    riskLimits: limits,
    riskRuntime: historyIsMissing,
    now: Date.parse(time) + 181_000,
  }),
  spent: reportOn(
    { definition: { ...completeDefinition, stopLoss: null } },
    {
      ageSeconds: 46,
      account: { buyingPower: 0 },
      riskRuntime: { ...runtime, liveTradesToday: 5, strategyDailyPnlToday: -200 },
    },
  ),
  early: reportOn({}, { ageSeconds: 181, account: { clockAheadSeconds: 180 } }),
  small: reportOn({}, { account: { buyingPower: 999.5, baseCurrency: 'EUR', dollarRate: 1 } }),
};

/** All checks in order, as in the first report that contains them. */
// prettier-ignore
const checks: [id: string, severity: string, title: string, detail: string, action?: string][] = [
  ['broker-account-ready', 'pass', 'Account snapshot loaded', 'Buying power: USD 50,000. Net liquidation: USD 60,000.'],
  ['broker-account-unavailable', 'blocker', 'IB account snapshot unavailable', 'Buying power, cash, and account equity are missing, so live order capacity cannot be verified.', 'Reconnect IB Gateway or refresh the account panels.'],
  ['broker-no-buying-power', 'blocker', 'No buying power available', 'The account does not currently have buying power for new live orders.', 'Reduce exposure, fund the account, or use Alert/Manual mode.'],
  ['broker-existing-position', 'warning', 'Existing position in this symbol', 'The account already holds -5 MSFT. A live strategy may add to or close this exposure.', 'Confirm the strategy logic accounts for the existing position.'],
  ['broker-open-orders', 'warning', 'Open orders already exist', '2 open orders detected for MSFT.', 'Cancel or review existing orders before enabling LIVE.'],
  ['broker-daily-pnl', 'info', 'Daily P&L visible', 'Current daily P&L: USD 12.35.'],
  ['broker-no-context', 'blocker', 'No live trading context', 'Open the strategy from the Watch List so broker, symbol, market data, and account checks can run.', 'Select a symbol in the Watch List before enabling LIVE.'],
  ['market-price-ready', 'pass', 'Current price available', 'AAPL last price is USD 100.'],
  ['market-no-price', 'blocker', 'No current price', 'The system cannot preview or validate live order risk without a current price.', 'Wait for a fresh quote or choose another symbol.'],
  ['market-bars-ready', 'pass', 'Strategy bars loaded', '1 bar loaded. Intervals: 1 min.'],
  ['market-no-bars', 'blocker', 'No strategy bars loaded', 'The strategy has no candle history to evaluate entries, exits, VWAP, or indicators.', 'Load chart data before enabling LIVE.'],
  ['market-stream-inactive', 'blocker', 'Realtime stream is not active', 'LIVE mode requires an active market data stream, not a stale snapshot.', 'Wait for the feed to reconnect or keep the strategy in Manual mode.'],
  ['market-other-stream-inactive', 'blocker', 'No live prices of another symbol that the strategy reads', 'The strategy also reads SPY, whose price is from before an outage.', "Wait for the feed to reconnect. Exits aren't held back."],
  ['market-stream-ready', 'pass', 'Realtime stream active', 'Feed source: tick.'],
  ['market-data-stale-blocker', 'blocker', 'Market data is stale', 'Last update was 181s ago.', 'Wait for a fresh tick before enabling LIVE.'],
  ['market-clock-fast', 'blocker', "The computer's clock is fast", "It is 180s ahead of the broker's, so current prices look old.", "Set the computer's date and time."],
  ['market-data-stale-warning', 'warning', 'Market data may be stale', 'Last update was 46s ago.', 'Confirm the feed is updating before enabling LIVE.'],
  ['market-data-fresh', 'pass', 'Fresh market data', 'Last update was 0s ago.'],
  ['strategy-definition-ready', 'pass', 'Structured definition present', 'Price crosses above VWAP.'],
  ['strategy-trigger-unclear', 'warning', 'Trigger is not clearly described', 'The trader-facing trigger summary is empty or vague.', 'Add a plain-English trigger before using LIVE.'],
  ['strategy-no-definition', 'blocker', 'Strategy definition missing', 'The strategy has no structured trigger, entry, exit, or risk definition.', 'Open Strategy Lab and regenerate or repair the strategy.'],
  ['strategy-no-code', 'blocker', 'No executable strategy code', 'LIVE mode requires compiled strategy code that can produce actions.', 'Generate or repair the strategy code in Strategy Lab.'],
  ['strategy-compile-error', 'blocker', 'Compilation failed', 'Unexpected token.', 'Fix the strategy code before enabling LIVE.'],
  ['strategy-compile-ready', 'pass', 'Latest evaluation compiled', `Last evaluated at ${time}.`],
  ['strategy-symbol-mismatch', 'blocker', 'Symbol mismatch', 'This strategy is saved for AAPL, TSLA, but the active Watch List symbol is MSFT.', 'Select the matching symbol or edit the strategy symbols.'],
  ['strategy-not-active', 'warning', 'Strategy is not active', 'Current status: paused. LIVE mode will not evaluate until the strategy is active.', 'Resume or activate the strategy after safety checks pass.'],
  ['risk-stop-loss-ready', 'pass', 'Tune stop-loss override active', '2% below.'],
  ['risk-strategy-managed-stop-loss', 'pass', 'Stop-loss managed by strategy code', 'Exits below the opening range.', 'Verify the exact exit behavior with Manual mode and backtest results.'],
  ['risk-no-stop-loss', 'blocker', 'No stop-loss configured', 'No Tune stop-loss override or strategy-managed stop-loss summary is present. That can leave downside risk open-ended.', 'Enable a Tune stop-loss override, add strategy-managed stop logic, or keep this strategy in Manual mode.'],
  ['risk-strategy-managed-take-profit', 'pass', 'Take-profit managed by strategy code', 'Sells half at 2R.'],
  ['risk-no-take-profit', 'warning', 'No take-profit configured', 'No Tune take-profit override or strategy-managed take-profit summary is present.', 'Confirm the exit logic in the review and backtest.'],
  ['risk-overnight', 'warning', 'Overnight holding allowed', 'The strategy can hold beyond the regular session.', 'Confirm gap risk and margin impact before enabling LIVE.'],
  ['risk-no-overnight', 'pass', 'No overnight holding', 'The strategy is configured to avoid overnight exposure.'],
  ['risk-invalid-cash', 'blocker', 'Invalid position cash', 'The strategy initial cash / notional size is missing or invalid.', 'Set a positive position cash value.'],
  ['risk-cash-exceeds-buying-power', 'blocker', 'Position size exceeds buying power', 'Strategy cash is USD 1,000 while buying power is EUR 999.5.', 'Reduce position cash or switch to Manual mode.'],
  ['risk-position-cash-ready', 'pass', 'Position cash is defined', 'Configured position cash: USD 1,000.'],
  ['risk-overlap-guard-ready', 'pass', 'Overlap guard enabled', 'Strategy-generated submissions are locked per strategy and symbol for 60s after an order attempt.'],
  ['risk-max-daily-loss-required', 'blocker', 'Max daily loss is required', 'LIVE requires a trader-entered daily loss limit before auto-submit can be enabled.', 'Enter and save Max Daily Loss in this screen.'],
  ['risk-max-daily-loss-hit', 'blocker', 'Max daily loss reached', 'Strategy daily loss is USD 200 against a USD 200 limit.', 'Keep LIVE disabled for the rest of the day or increase the limit intentionally.'],
  ['risk-max-daily-loss-ready', 'pass', 'Max daily loss enforced', 'Strategy daily loss is USD 50 of USD 200.'],
  ['risk-strategy-history-loading', 'blocker', 'Strategy execution history is loading', "Strategy-only daily loss cannot be verified until today's strategy execution history is loaded.", 'Wait a moment and reopen the Safety Center.'],
  ['risk-max-trades-required', 'blocker', 'Max trades/day is required', 'LIVE requires a trader-entered maximum number of live strategy submissions per day.', 'Enter and save Max Trades/Day in this screen.'],
  ['risk-max-trades-hit', 'blocker', 'Max trades/day reached', '5 live strategy submissions recorded today against a 5 trade limit.', 'Keep LIVE disabled or raise the limit intentionally.'],
  ['risk-max-trades-ready', 'pass', 'Max trades/day enforced', '1 of 5 live strategy submissions used today.'],
  ['risk-trades-history-loading', 'blocker', 'Strategy trade count is loading', "Strategy-only live submission count cannot be verified until today's strategy execution history is loaded.", 'Wait a moment and reopen the Safety Center.'],
  ['risk-default-limits-in-use', 'warning', 'Default beta risk limits in use', 'LIVE is running on the conservative beta defaults (USD 200 max daily loss, 5 trades/day). They have not been reviewed for this account.', 'Review and save Max Daily Loss and Max Trades/Day in this screen to confirm they fit your account size.'],
  ['orders-entry-preview', 'info', 'Entry preview', 'Buy 10.'],
  ['orders-entry-preview-missing', 'warning', 'Entry preview is missing', 'The order that may be sent is not clearly summarized in the strategy definition.', 'Add an entry summary or inspect generated actions in Manual mode.'],
  ['orders-builder-disabled', 'info', 'Order builder is opt-in', 'The structured entry toggle is off. LIVE orders may still come from explicit strategy code actions.', 'Run Manual mode first to inspect the exact order payload.'],
];
/**
 * The row of an id in the table is its rank, against which the order of each report is measured.
 */
const order = checks.map(([id]) => id);

test('has 49 checks, always in the same order', () => {
  // The flattened list keeps the order of the reports, so a finding that several of them share is
  // compared in its first wording. The account text with USD 50,000 comes from "whole", not from
  // "spent", where buying power is 0.
  const found = Object.values(reports).flatMap((report) => report.checks);
  expect(order).toHaveLength(49);
  // Comparing sets works both ways: a finding without a row fails, and so does a row that no
  // report yields. Findings that only other tests provoke, such as risk-buying-power-not-compared,
  // have no row; a report above that began to yield one would need it.
  expect(new Set(found.map(({ id }) => id))).toEqual(new Set(order));
  for (const [id, severity, title, detail, action] of checks) {
    // Derives the category from the id, so a finding whose category differs from its prefix fails.
    const category = id.split('-')[0];
    const expected = { id, category, severity, title, detail, ...(action && { action }) };
    expect(found.find((check) => check.id === id)).toEqual(expected);
  }
  // Checks each report by itself, as no single one contains all findings. Its ranks must never
  // fall, though they may skip rows.
  for (const report of Object.values(reports)) {
    const places = report.checks.map(({ id }) => order.indexOf(id));
    // toSorted returns a copy. Sorting in place would compare the array with itself and pass for
    // any order.
    expect(places).toEqual(places.toSorted((first, second) => first - second));
  }
});

test('any blocker blocks, and the score drops with each finding', () => {
  // Enabling the take-profit removes the one warning that the complete definition would cause,
  // since an enabled rule yields no finding at all.
  const ready = reportOn(
    {
      definition: { ...completeDefinition, takeProfit: { enabled: true } },
    },
    {},
  );
  // Only the entry preview is left as an info, and it costs one point: 100 - 1 = 99. Objects are
  // matched in part, so the categories that aren't named here may hold any counts, but the arrays
  // must have exactly the given length.
  expect(ready).toMatchObject({
    status: 'ready',
    score: 99,
    blockers: [],
    warnings: [],
    infos: [{ id: 'orders-entry-preview' }],
    categoryCounts: {
      broker: { blockers: 0, warnings: 0, infos: 0, passes: 1 },
      orders: { blockers: 0, warnings: 0, infos: 1, passes: 0 },
    },
    generatedAt: time,
  });
  // Two warnings, on the take-profit and the default limits, cost 9 points each. Two infos, on the
  // daily P&L and the entry preview, cost 1 each, which leaves 80.
  expect(reports.whole).toMatchObject({ status: 'needs_review', score: 100 - 2 * 9 - 2 });
  // Without context and limits, the broker, market and risk checks all block, and the score is
  // down to 0.
  expect(reports.bare).toMatchObject({ status: 'blocked', score: 0 });
});

describe('thresholds', () => {
  // Finds checks by a part of their id, because the id changes with the outcome: "max-daily-loss"
  // matches both the ready and the hit variant. Returning a list also shows that exactly one
  // variant was yielded.
  const severityOf = (report: ReturnType<typeof reportOn>, part: string) =>
    report.checks.filter(({ id }) => id.includes(part)).map(({ severity }) => severity);

  // Both limits still belong to the milder side: 45s passes and 180s only warns, while one second
  // more moves up a level.
  test.each([
    [45, 'pass'],
    [46, 'warning'],
    [180, 'warning'],
    [181, 'blocker'],
    // The computer's clock is slow, which must not hold up an exit.
    [-181, 'pass'],
  ])('a price that is %i s old is a %s', (ageSeconds, severity) => {
    expect(severityOf(reportOn({}, { ageSeconds }), 'market-data-')).toEqual([severity]);
  });

  // The last two columns are the expected severities for the loss and the trade count. A loss of
  // 199.99 stays below the limit of 200, and 200 itself blocks. A profit of 500 counts as no loss,
  // so only the fifth trade blocks there.
  test.each([
    [-199.99, 4, 'pass', 'pass'],
    [-200, 4, 'blocker', 'pass'],
    [500, 5, 'pass', 'blocker'],
  ])('a daily P&L of %d with %i trades', (strategyDailyPnlToday, liveTradesToday, loss, trades) => {
    // The history stays loaded, or both checks would block under other ids and the searches below
    // would find nothing.
    const riskRuntime = { ...runtime, strategyDailyPnlToday, liveTradesToday };
    const report = reportOn({}, { riskRuntime });
    expect(severityOf(report, 'max-daily-loss')).toEqual([loss]);
    expect(severityOf(report, 'max-trades')).toEqual([trades]);
  });

  // The first two summaries shrink to "no stop loss configured" and "stop loss rule", which say
  // nothing about an exit. The third has words of its own and passes, as no order is given.
  test.each([
    ['No stop  loss configured.', 'risk-no-stop-loss'],
    ['Stop loss rule!', 'risk-no-stop-loss'],
    ['Exit below the opening-range low.', 'risk-strategy-managed-stop-loss'],
  ])('a disabled stop-loss with the summary "%s"', (summary, id) => {
    // The rule has to be disabled, because an enabled one passes whatever its summary says.
    const definition = { ...completeDefinition, stopLoss: { enabled: false, summary } };
    expect(reportOn({ definition }).checks.map((check) => check.id)).toContain(id);
  });

  // At a price of USD 100, a cash of USD 1,000 gives 10 shares. The close has neither an estimated
  // size nor an order type, so those two sentences are left out.
  test.each<[ClientStrategyDefinition['entry'], string]>([
    [
      { side: 'buy', orderType: 'limit' },
      'Buy AAPL with USD 1,000 position cash. Estimated size: 10 shares. Order type: LIMIT.',
    ],
    [{ side: 'close' }, 'Close AAPL with USD 1,000 position cash.'],
  ])('the preview of the entry %j includes its size', (terms, detail) => {
    // The summary never shows up in the expected text, but it must not be empty, or the
    // missing-preview warning would replace the preview.
    const rule = { ...terms, quantityMode: 'position_size', summary: 'Enter.' } as const;
    // The rule isn't enabled, so a second info about the order builder follows. The preview comes
    // first, hence the look at the first entry only.
    const { infos } = reportOn({ definition: { ...withoutEntry, entry: rule } });
    expect(infos[0]).toMatchObject({ id: 'orders-entry-preview', detail });
  });

  // With 0, checkCash skips its comparison and only the broker check blocks. With 999, the broker
  // check is content and the cash of 1,000 is too much. Either way there is a single blocker.
  test.each([
    [0, 'broker-no-buying-power'],
    [999, 'risk-cash-exceeds-buying-power'],
  ])('buying power of %i blocks entries, never exits', (buyingPower, id) => {
    const report = reportOn({ position: 10 }, { account: { buyingPower } });
    // The array must match in length, so this also proves that no other blocker slipped in.
    expect(findBlockers(report, false)).toMatchObject([{ id }]);
    expect(findBlockers(report, true)).toEqual([]);
  });

  // The limit of 200 is in shekels, the results are in dollars. At 3.65, a loss of 54 is 197.10
  // and passes, while 55 is 200.75 and blocks. A buying power of 3,700 covers $1,000, but 3,600
  // doesn't. Without a rate, cash is only warned about and a loss of 1 blocks, while a result of 0
  // needs no conversion.
  test.each([
    [3_700, 3.65, -54, ['risk-position-cash-ready', 'risk-max-daily-loss-ready']],
    [3_600, 3.65, -55, ['risk-cash-exceeds-buying-power', 'risk-max-daily-loss-hit']],
    [3_600, null, -1, ['risk-buying-power-not-compared', 'risk-daily-loss-unknown']],
    [3_600, null, 0, ['risk-buying-power-not-compared', 'risk-max-daily-loss-ready']],
  ])(
    'an account in shekels, with %i at a dollar rate of %s and a result of $%i',
    (buyingPower, dollarRate, strategyDailyPnlToday, expected) => {
      const { checks: found } = reportOn(
        {},
        {
          account: { buyingPower, dollarRate, baseCurrency: 'ILS' },
          riskRuntime: { ...runtime, strategyDailyPnlToday },
        },
      );
      // Looks only for the two ids in question; other findings and their order are ignored here.
      expect(found.map(({ id }) => id)).toEqual(expect.arrayContaining(expected));
    },
  );

  test('a strategy that only closes positions needs neither a stop-loss nor a position cash', () => {
    // This definition has no exit rules and no cash, which gives exactly the two blockers expected
    // for an entry.
    const report = reportOn({ position: 10, definition: { executionMode: 'live' } });
    expect(findBlockers(report, false)).toMatchObject([
      { id: 'risk-no-stop-loss' },
      { id: 'risk-invalid-cash' },
    ]);
    // The same report has no blockers for an exit, so the position of 10 can be closed.
    expect(findBlockers(report, true)).toEqual([]);
  });

  test('compares symbols without regard to case', () => {
    // Only the case differs between the two symbols. A match yields no finding of its own, so the
    // expected list is empty instead of holding a pass.
    const report = reportOn({ symbol: 'MSFT', strategy: { symbols: ['msft'] } });
    expect(severityOf(report, 'mismatch')).toEqual([]);
  });

  // Each row changes one field of an otherwise healthy strategy, so the named id must be its only
  // blocker for an entry and none may remain for an exit.
  test.each([
    ['in a symbol that it no longer trades', { symbols: ['TSLA'] }, 'strategy-symbol-mismatch'],
    ['by conditions in place of code', { code: '' }, 'strategy-no-code'],
  ])('a strategy may only sell %s', (_, strategy, id) => {
    const report = reportOn({ position: 10, strategy });
    expect(findBlockers(report, false)).toMatchObject([{ id }]);
    expect(findBlockers(report, true)).toEqual([]);
  });
});
