/** Detects market data that are insufficient for a prediction, before a model is run. */
import type { Language } from '../../shared/languages';
import { isRecord, toMilliseconds, type Instant } from '../../shared/value-readers';
import { noEdgeProbabilities, type Prediction } from './answer';
import { MIN_BARS } from './edge-signals';
import type { RecentBar } from './recent-bars';

/**
 * Each language needs the same three keys, because the check destructures them without a fallback.
 * The minimum is inserted from the constant, so the message follows the limit that is applied.
 */
const texts = {
  en: {
    summary:
      'Current market data is not fresh enough to issue a reliable short-term direction call.',
    stale: 'The latest market timestamp is too old for a short-term prediction.',
    fewBars: `Not enough recent bars for a reliable edge estimate. Need at least ${MIN_BARS} usable bars.`,
  },
  he: {
    summary: 'הנתונים הנוכחיים אינם מספיקים כדי לתת תחזית אמינה לטווח הקצר.',
    stale: 'חותמת הזמן של נתוני השוק ישנה מדי עבור תחזית לטווח קצר.',
    fewBars: `אין מספיק נרות אחרונים לתחזית אמינה. נדרשים לפחות ${MIN_BARS} נרות.`,
  },
};

export interface MarketData {
  context: Record<string, unknown>;
  bars: readonly RecentBar[];
  /**
   * In milliseconds since the epoch, like the update time it is compared with.
   */
  now: number;
  staleAfterMs: number;
}

/** Returns an `insufficient_data` prediction, or null if the data are sufficient. */
export function checkMarketData(
  language: Language,
  { context, bars, now, staleAfterMs }: MarketData,
): Prediction | null {
  const updatedAt = toMilliseconds(findLastUpdate(context));
  // A missing or unreadable time counts as stale. The absolute difference also rejects times too
  // far in the future, for example from a wrong clock. An age of exactly the limit is still
  // accepted.
  const isStale = updatedAt === null || Math.abs(now - updatedAt) > staleAfterMs;
  if (!isStale && bars.length >= MIN_BARS) return null;
  const { summary, stale, fewBars } = texts[language];
  // Only one reason is given: with stale data and too few bars, the line about staleness wins.
  return {
    verdict: 'insufficient_data',
    probabilities: noEdgeProbabilities,
    summaryText: summary,
    evidenceLines: [isStale ? stale : fewBars],
  };
}

function findLastUpdate(context: Record<string, unknown>): Instant | null {
  const { symbolSnapshot: snapshot, sessionContext: session, generatedAt } = context;
  const times = [
    isRecord(snapshot) && snapshot['lastUpdate'],
    isRecord(session) && session['lastRealtimeUpdate'],
    generatedAt,
  ];
  // Takes the first value that is set, from the snapshot down to the request's own time. The
  // choice is made before the type check, so an object in an earlier place yields null and doesn't
  // move on to the next.
  const time = times.find(Boolean);
  return typeof time === 'string' || typeof time === 'number' ? time : null;
}
