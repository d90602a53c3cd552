/**
 * Converts tool-call arguments to drafts for the user to confirm. Returns null for unusable
 * arguments.
 */
import { clipText, readTextList } from '../../shared/agent-texts';
import { sanitizeAlertConditions } from '../../shared/alert-conditions';
import { addDays, toCalendarDate } from '../../shared/calendar-dates';
import type { CopilotAlertDraft, CopilotChartRequest } from '../../shared/copilot-messages';
import { etToInstant } from '../../shared/market-time';
import { isCryptoPair, normalizeSymbol, replaceSlash } from '../../shared/symbols';
import {
  isRecord,
  readDateText,
  readList,
  readRecord,
  readText,
  safeIsoDate,
  toMilliseconds,
} from '../../shared/value-readers';
import {
  normalizeWatchlistPortfolioCashDraft,
  normalizeWatchlistPortfolioImportDraft,
  normalizeWatchlistPortfolioRemoveDraft,
} from '../turns';
import type { CopilotContext } from '../types';

/**
 * Unchecked values from the agent: any field may be missing, null or of the wrong type.
 */
export type ToolArguments = Record<string, unknown>;

const MAX_SYMBOL_CHARS = 15;
const MAX_TITLE_CHARS = 120;
const MAX_LABEL_CHARS = 80;
const MAX_SUMMARY_CHARS = 600;
const MAX_CODE_CHARS = 24_000;
const MAX_LIST_ITEMS = 12;

/** Returns the first non-blank value as trimmed text, or an empty string. */
export function firstText(...values: unknown[]): string {
  return values.map((value) => readText(value).trim()).find(Boolean) ?? '';
}

/**
 * Used when a call names no bar size or timeframe. Without a chart in the context it is "1 min".
 */
export function readChartBarSize({ chart }: CopilotContext): string {
  return firstText(isRecord(chart) ? chart['barSize'] : null, '1 min');
}

/**
 * The symbol that a call names, else the selected one. "BTC" means the pair BTC-USD if that is on
 * the watchlist: as a ticker it is another security.
 */
export function readToolSymbol(value: unknown, context: CopilotContext): string {
  // The selected symbol stands in for a missing or empty value, but not for a text that normalizes
  // to nothing. Such a text gives an empty result, which callers must handle.
  const symbol = normalizeSymbol(replaceSlash(readText(value || context['selectedSymbol'])));
  const rows = readList(context['watchlist']).map((row) => readRecord(row)['symbol']);
  const listed = [context['selectedSymbol'], ...rows].map(normalizeSymbol);
  // Must come before the search for a pair: with both ETH and ETH-USD listed, ETH means the
  // ticker.
  if (listed.includes(symbol)) return symbol;
  return listed.find((pair) => isCryptoPair(pair) && pair.split('-')[0] === symbol) ?? symbol;
}

/** Sets `readyToConfirm` for a complete draft, unless the agent has set it to false. */
function withReadiness<Draft extends object>(
  draft: Draft | null,
  args: ToolArguments,
  isComplete: (draft: Draft) => boolean,
): Draft | null {
  // A null draft stays null, for the caller to report. The flag comes after the spread, so it
  // replaces one that the draft already has. A missing or null flag in the arguments doesn't hold
  // a complete draft back.
  return (
    draft && { ...draft, readyToConfirm: args['readyToConfirm'] !== false && isComplete(draft) }
  );
}

export function normalizeToolPortfolioImportDraft(args: ToolArguments) {
  const draft = normalizeWatchlistPortfolioImportDraft(args['portfolioImportDraft'] || args);
  // `every` is true for an empty list, hence the check of the length. The numbers are compared
  // with null because 0 is a value too.
  return withReadiness(
    draft,
    args,
    ({ positions }) =>
      positions.length > 0 &&
      positions.every((row) => row.symbol && row.quantity !== null && row.averageCost !== null),
  );
}

export function normalizeToolPortfolioRemoveDraft(args: ToolArguments) {
  const draft = normalizeWatchlistPortfolioRemoveDraft(args['portfolioRemoveDraft'] || args);
  return withReadiness(draft, args, ({ symbols }) => symbols.length > 0);
}

export function normalizeToolPortfolioCashDraft(args: ToolArguments) {
  const draft = normalizeWatchlistPortfolioCashDraft(args['portfolioCashDraft'] || args);
  // Compared with null, as a balance of 0 is a valid request to empty the account.
  return withReadiness(draft, args, ({ cashBalance }) => cashBalance !== null);
}

/**
 * A date without a time expires at the end of that day in New York: "until Friday" includes Friday.
 */
function readExpiry(value: unknown): string | null {
  // Anything but text becomes empty, fails the test for a year and ends as null.
  const text = typeof value === 'string' ? value.trim() : '';
  // Without a year, the date parser assumes 2001.
  if (!/\d{4}/.test(text)) return null;
  // A colon means that a time is given, so the text isn't moved to the end of the day.
  if (text.includes(':')) return readDateText(text);
  // Reading the date as UTC keeps the server's own time zone from shifting the day. "July 3, 2026"
  // gives 2026-07-03, the next day is 2026-07-04, and its midnight in New York is 04:00 UTC.
  const midnight = toMilliseconds(`${text} UTC`);
  return midnight === null ? null : safeIsoDate(etToInstant(addDays(toCalendarDate(midnight), 1)));
}

export function normalizeWatchlistCopilotAlertDraft(
  draft: unknown,
  context: CopilotContext,
): CopilotAlertDraft | null {
  // Also rejects an array, which would otherwise pass as a draft without fields.
  if (!isRecord(draft)) return null;
  const symbol = readToolSymbol(draft['symbol'], context);
  const title = firstText(draft['title']).slice(0, MAX_TITLE_CHARS);
  const triggerSummary = clipText(firstText(draft['triggerSummary']), MAX_SUMMARY_CHARS);
  const code = clipText(firstText(draft['code']), MAX_CODE_CHARS);
  // Readiness uses the title before the fallback, so a made-up title never makes a draft ready.
  // Unlike in the portfolio drafts, the agent must set `readyToConfirm` itself: a missing flag
  // means not ready.
  return {
    symbol,
    title: title || `${symbol || 'Symbol'} Copilot Alert`,
    triggerSummary,
    timeframe: firstText(draft['timeframe'], readChartBarSize(context)).slice(0, MAX_LABEL_CHARS),
    requiredConditions: sanitizeAlertConditions(draft['requiredConditions'], MAX_LIST_ITEMS),
    idealConditions: sanitizeAlertConditions(draft['idealConditions'], MAX_LIST_ITEMS),
    code,
    warnings: readTextList(draft['warnings'], MAX_LIST_ITEMS),
    readyToConfirm: Boolean(draft['readyToConfirm'] && symbol && title && triggerSummary && code),
    expiresAt: readExpiry(draft['expiresAt']),
  };
}

type ChartTimeframe = CopilotChartRequest['timeframe'];

/** Any other timeframe means one month, as does "1m". */
const timeframeAliases: [ChartTimeframe, string[]][] = [
  ['1D', ['1d', 'day', 'today', 'intraday', '1day']],
  ['5D', ['5d', '5day', '5days', 'week', '1w', '1week']],
  ['6M', ['6m', '6mo', '6month', '6months']],
  ['YTD', ['ytd', 'yeartodate']],
  ['1Y', ['1y', '1yr', 'year', '1year', '12m', '12mo']],
  ['5Y', ['5y', '5yr', '5year', '5years']],
];

function normalizeWatchlistCopilotChartTimeframe(text: string): ChartTimeframe {
  // Removes case and spaces, so that "1 Week" finds "1week". The aliases must therefore be
  // lower-case and without spaces.
  const form = text.toLowerCase().replace(/\s/g, '');
  return timeframeAliases.find(([, forms]) => forms.includes(form))?.[0] ?? '1M';
}

export function normalizeWatchlistCopilotChartRequest(
  args: ToolArguments,
  context: CopilotContext,
): CopilotChartRequest | null {
  const symbol = readToolSymbol(args['symbol'], context).slice(0, MAX_SYMBOL_CHARS);
  // Happens if the call names no usable symbol, or names none while nothing is selected. The
  // dispatcher turns the null into an error.
  if (!symbol) return null;
  // Agents name this argument differently. The first that isn't blank counts, so a null
  // `timeframe` gives way to `range` or `period`.
  const timeframe = normalizeWatchlistCopilotChartTimeframe(
    firstText(args['timeframe'], args['range'], args['period']),
  );
  // Without a label of its own, the chart is called by symbol and timeframe, such as "SOXL 5D".
  const label = firstText(args['label'], `${symbol} ${timeframe}`).slice(0, MAX_LABEL_CHARS);
  return { symbol, timeframe, label };
}
