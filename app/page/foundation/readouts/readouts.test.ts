/*
 * Checks the header's summaries as the user reads them: each is flattened to one line of intent,
 * label and detail and compared with the English text. Reports are built from a working default
 * with a few overrides, so a row shows just what matters to it. Broker and account share one
 * table, as do market data and feed, because each pair reads the same report.
 */
import { describe, expect, it } from 'vitest';
import type { BrokerHealth } from '../../../shared/broker-records';
import type {
  MarketDataProviderHealth,
  MarketDataStatusReport,
} from '../../../shared/market-data-providers';
import { etToInstant } from '../../../shared/market-time';
import { brokerReport } from '../fixtures/broker-report';
import { createTranslate } from '../i18n/translate';
import type { FeedHealth } from '../live';
import { summarizeAccountMode, summarizeBrokerStatus } from './broker-status';
import { summarizeMarketDataStatus, summarizeMarketFeed } from './market-data-status';
import { summarizeMarketSession } from './market-session';
import { shortProviderName } from './provider-name';
import type { StatusSummary } from './status-summary';

/**
 * The real English texts are used, so changing a translation can break these expectations.
 */
const t = createTranslate('en');
/**
 * Leaves out `provider` and `path`, so these tests don't notice a change in either.
 */
const textOf = ({ label, detail, intent }: StatusSummary) => `${intent}: ${label} / ${detail}`;
/**
 * Only fills a required field; the summaries don't read it.
 */
const timestamp = '2026-06-10T15:00:00Z';

describe('broker status and account mode', () => {
  // `configured` alone decides the result here, since it is checked before availability.
  const unconfigured = { configured: false, available: false, missingCredentials: ['IB_PORT'] };
  // Columns: overrides for the broker, the poll error, the expected broker status and the expected
  // account mode. In the last row, 73 characters are one over the limit of 72, so 69 remain and
  // three dots fill it up. Its account mode stays "Paper", because the mode doesn't depend on
  // whether the broker is operational.
  it.each<[Partial<BrokerHealth> | null, string | null, string, string]>([
    [
      null,
      null,
      'checking: Checking / Reading broker route',
      'checking: Checking / Reading account mode',
    ],
    [
      null,
      'The server could not be reached',
      'offline: API offline / The server could not be reached',
      'checking: Unknown / Broker status unavailable',
    ],
    [{}, null, 'online: Connected / Interactive Brokers', 'paper: Paper / Interactive Brokers'],
    [
      { tradingMode: 'live', paper: false },
      'Time-out',
      'warning: Stale / Time-out',
      'live: Live / Interactive Brokers',
    ],
    [
      { tradingMode: 'simulation', brokerLabel: 'Simulation Demo' },
      null,
      'online: Connected / Simulation Demo',
      'online: Simulation / Simulation Demo',
    ],
    [
      unconfigured,
      null,
      'offline: Not configured / Connect Interactive Brokers, or choose another broker, in Settings.',
      'offline: Not configured / Connect Interactive Brokers, or choose another broker, in Settings.',
    ],
    [
      { operational: false, error: 'x'.repeat(73) },
      null,
      `warning: Degraded / ${'x'.repeat(69)}...`,
      'paper: Paper / Interactive Brokers',
    ],
  ])('summarizes the report %j with the error %j', (health, error, broker, account) => {
    // Null stays null and means that no report has arrived, while an empty object gives the
    // unchanged fixture.
    const report = health && brokerReport(health);
    expect(textOf(summarizeBrokerStatus(report, error, t))).toBe(broker);
    expect(textOf(summarizeAccountMode(report, error, t))).toBe(account);
  });

  it('shows a warning when the active broker is missing from the report', () => {
    // The report still names "ib" as the active route, but no provider matches it, so the detail
    // can show only the id.
    const report = { ...brokerReport({}), providers: [] };
    expect(textOf(summarizeBrokerStatus(report, null, t))).toBe(
      'warning: Route missing / Active route: ib',
    );
    expect(textOf(summarizeAccountMode(report, null, t))).toBe('warning: Unknown / Route: ib');
  });
});

/**
 * Both flags are false, so the expected label is "Degraded": the operational check comes first.
 */
const down = { operational: false, available: false, runtimeError: 'Not connected' };

/**
 * Builds a report with two providers; each argument overrides the health of one.
 */
function marketReport(
  ib: Partial<MarketDataProviderHealth>,
  yf: Partial<MarketDataProviderHealth> = {},
): MarketDataStatusReport {
  const health: MarketDataProviderHealth = {
    provider: 'ib',
    label: 'Interactive Brokers',
    capabilities: ['realtime', 'historical'],
    dataMode: 'realtime',
    dataDelay: 0,
    missingCredentials: [],
    missingFiles: [],
    configured: true,
    operational: true,
    available: true,
    runtimeStatus: 'ok',
    runtimeError: null,
    runtimeErrorAt: null,
  };
  // Spread over the shared defaults, so "yf" differs in name, mode and delay but is otherwise just
  // as healthy.
  const delayed = { provider: 'yf', label: 'YF', dataMode: 'delayed', dataDelay: 900 } as const;
  // The providers are listed in the opposite order to the route. "Interactive Brokers" is
  // therefore expected only because the route decides, not the position in the list.
  return {
    success: true,
    profile: 'auto',
    routes: { realtime: ['ib', 'yf'], historical: [], delayed: [], simulation: [] },
    providers: [
      { ...health, ...delayed, ...yf, activeRoutes: [] },
      { ...health, ...ib, activeRoutes: [] },
    ],
    timestamp,
  };
}

describe('market data status', () => {
  // Columns: the title, the report, the poll error, then the expected market data status and the
  // expected feed. In the fallback row the same error that makes the preferred provider stale is
  // not shown, because "yf" has taken over.
  it.each<[string, MarketDataStatusReport | null, string | null, string, string]>([
    [
      'shows "checking" before the first report',
      null,
      null,
      'checking: Checking / Reading realtime provider',
      'checking: Checking / Data',
    ],
    [
      'shows the error when there is no report yet',
      null,
      'Time-out',
      'offline: API offline / Time-out',
      'offline: API offline / Time-out',
    ],
    [
      'shows the preferred provider',
      marketReport({}),
      null,
      'online: Streaming / Realtime',
      'online: Realtime / Interactive Brokers',
    ],
    [
      'shows a stale report with the error',
      marketReport({}),
      'Time-out',
      'warning: Stale / Time-out',
      'online: Realtime / Interactive Brokers',
    ],
    [
      'shows the fallback provider',
      marketReport(down),
      'Time-out',
      'online: Streaming / Delayed, 900s delay',
      'paper: Delayed, 900s delay / YF',
    ],
    [
      'shows the error when no provider works',
      marketReport(down, down),
      null,
      'warning: Degraded / Not connected',
      'warning: Unavailable / Interactive Brokers',
    ],
    [
      'shows what an unavailable provider is missing',
      marketReport({ available: false, missingFiles: ['ib.json'] }, down),
      null,
      'offline: Unavailable / ib.json',
      'offline: Unavailable / Interactive Brokers',
    ],
    [
      'shows that there is no provider',
      { ...marketReport({}), providers: [] },
      null,
      'offline: No provider / No realtime provider configured',
      'offline: No provider / Data',
    ],
  ])('%s', (_, report, error, marketData, feed) => {
    // The feed gets this summary as its input and repeats it while the report is null, as the
    // first two rows show.
    const summary = summarizeMarketDataStatus(report, error, t);
    expect(textOf(summary)).toBe(marketData);
    // With `working` and no provider named, the route chooses the source and realtime prices may
    // show as online.
    expect(textOf(summarizeMarketFeed(report, summary, t, { state: 'working' }))).toBe(feed);
  });
});

it('shows realtime prices as online only while they arrive', () => {
  // The report is the same healthy one throughout, so only the page's own health changes the
  // result.
  const summary = summarizeMarketDataStatus(marketReport({}), null, t);
  const read = (health: FeedHealth) =>
    textOf(summarizeMarketFeed(marketReport({}), summary, t, health));
  expect(read({ state: 'unknown' })).toBe('neutral: Realtime / Interactive Brokers');
  // What the page sees outweighs the report, which still calls the provider available.
  expect(read({ state: 'down' })).toBe('offline: Unavailable / Interactive Brokers');
  // The prices of the preferred provider stand still.
  expect(read({ state: 'working', provider: 'yf' })).toBe('paper: Delayed, 900s delay / YF');
});

// The rows take the minute before the opening and then the first minute of each following phase,
// as a border belongs to the phase that it starts. 2026-06-13 is a Saturday.
it.each([
  ['2026-06-08', '09:29', 'paper: Premarket / 09:29 ET'],
  ['2026-06-08', '09:30', 'online: Regular / 09:30 ET'],
  ['2026-06-08', '16:00', 'paper: After-hours / 16:00 ET'],
  ['2026-06-08', '20:00', 'neutral: Closed / 20:00 ET'],
  ['2026-06-13', '10:00', 'neutral: Closed / 10:00 ET'],
  // Thanksgiving.
  ['2026-11-26', '10:00', 'neutral: Closed / 10:00 ET'],
])('summarizes the market session on %s at %s', (date, time, text) => {
  const now = new Date(etToInstant(date, time) ?? Number.NaN);
  expect(textOf(summarizeMarketSession(now, t))).toBe(text);
});

// A suffix after a spaced hyphen is cut before matching, so "Yahoo Finance - delayed" becomes
// "YF". A name that matches no pattern, such as "Alpaca Paper", stays whole.
it.each([
  ['Interactive Brokers', 'IBKR'],
  ['ib', 'IBKR'],
  ['Yahoo Finance - delayed', 'YF'],
  ['Simulation Demo', 'Simulation'],
  ['Alpaca Paper', 'Alpaca Paper'],
  ['', 'Provider'],
])('shortens the provider name %j to %s', (name, short) => {
  expect(shortProviderName(name)).toBe(short);
});
