/*
 * Summarizes the market data report twice: whether the real-time provider works, and which source
 * and delay the displayed prices have. Both choose a provider through the same search, but the
 * feed first prefers the one that the page reports as its source. Before the first report the feed
 * reuses the market data summary, so that one must be made first.
 */
import type { MarketDataStatusReport } from '../../../shared/market-data-providers';
import { translateCodedText, type Translate } from '../i18n';
import type { FeedHealth } from '../live';
import { clampStatusDetail, summaryOf, type StatusSummary } from './status-summary';

type Provider = MarketDataStatusReport['providers'][number];

/** Returns the preferred real-time provider and the active one: the first that works. */
function findRealtimeProviders({ routes, providers }: MarketDataStatusReport) {
  // Keeps the order of the route, which is the order of preference. Ids without a provider in the
  // report are dropped.
  const onRoute = routes.realtime
    .map((id) => providers.find(({ provider }) => provider === id))
    .filter((provider) => provider !== undefined);
  const capable = providers.filter(({ capabilities }) => capabilities.includes('realtime'));
  // A provider can be in both lists. That does no harm, since only the first match is taken.
  const candidates = [...onRoute, ...capable];
  const [primary] = candidates;
  // With "ib" down and "yf" working on the route ib, yf, `primary` is ib and `chosen` is yf. If
  // none works, `chosen` is the primary one, so its error can be shown; both are undefined when
  // there are no candidates.
  return { primary, chosen: candidates.find(({ available }) => available) ?? primary };
}

/** Describes the data mode: "Realtime", "Delayed, 900s delay". */
function describeMode({ dataMode, dataDelay }: Provider, t: Translate): string {
  const mode =
    dataMode === 'realtime'
      ? t('layout.realtime')
      : dataMode.charAt(0).toUpperCase() + dataMode.slice(1);
  // The delay is in seconds, and zero leaves the mode without a suffix.
  return dataDelay > 0 ? t('layout.realtimeDelay', { mode, seconds: dataDelay }) : mode;
}

/** Summarizes whether live prices are arriving. */
export function summarizeMarketDataStatus(
  report: MarketDataStatusReport | null,
  error: string | null,
  t: Translate,
): StatusSummary {
  const summary = summaryOf('marketData');
  if (!report) {
    if (!error) {
      return summary(t('layout.checking'), t('layout.readingRealtimeProvider'), 'checking');
    }
    const detail = clampStatusDetail(error, t('layout.marketDataStatusUnavailable'));
    return summary(t('layout.apiOffline'), detail, 'offline');
  }
  const { primary, chosen } = findRealtimeProviders(report);
  if (!chosen) {
    return summary(t('layout.noProvider'), t('layout.noRealtimeProvider'), 'offline');
  }
  const { operational, available, runtimeError, runtimeErrorText } = chosen;
  const reason = translateCodedText(t, runtimeErrorText ?? runtimeError ?? '');
  // Comes before the availability check, so a provider that fails both is degraded.
  if (!operational) {
    const detail = clampStatusDetail(reason, t('layout.marketDataNotReady'));
    return summary(t('layout.degraded'), detail, 'warning');
  }
  if (!available) {
    // Missing credentials and files are named only when the provider gives no error of its own.
    const missing = [...chosen.missingCredentials, ...chosen.missingFiles].join(', ');
    const detail = clampStatusDetail(reason, missing || t('layout.marketDataUnavailable'));
    return summary(t('layout.unavailable'), detail, 'offline');
  }
  const mode = describeMode(chosen, t);
  // A poll error marks the status stale only for the preferred provider; a fallback in use still
  // shows as streaming.
  return error && chosen === primary
    ? summary(t('layout.stale'), clampStatusDetail(error, mode), 'warning')
    : summary(t('layout.streaming'), mode, 'online');
}

/** Summarizes the source and delay of the displayed prices. `health` is what the page receives. */
export function summarizeMarketFeed(
  report: MarketDataStatusReport | null,
  marketData: StatusSummary,
  t: Translate,
  health: FeedHealth = { state: 'unknown' },
): StatusSummary {
  const summary = summaryOf('marketFeed');
  if (!report) {
    const { label, detail, intent } = marketData;
    return summary(label, intent === 'checking' ? t('layout.data') : detail, intent);
  }
  // The page's provider counts only while the report calls it available; otherwise the route
  // decides.
  const chosen =
    report.providers.find((one) => one.available && one.provider === health.provider) ??
    findRealtimeProviders(report).chosen;
  if (!chosen) return summary(t('layout.noProvider'), t('layout.data'), 'offline');
  const name = chosen.label || t('layout.data');
  if (health.state === 'down' || !chosen.available) {
    // A provider that isn't operational gets a warning, as in the market data status.
    const intent = chosen.operational ? 'offline' : 'warning';
    return summary(t('layout.unavailable'), name, intent, name);
  }
  const isLive = chosen.dataMode === 'realtime' && chosen.dataDelay <= 0;
  // Green is only for prices that do arrive: the server can't tell whether it has internet.
  const liveIntent = health.state === 'working' ? 'online' : 'neutral';
  return summary(describeMode(chosen, t), name, isLive ? liveIntent : 'paper', name);
}
