/** Parses the changes to the simulated account that an agent proposes. */
import { readTextList } from '../../shared/agent-texts';
import type {
  PortfolioCashDraft,
  PortfolioImportDraft,
  PortfolioIntent,
  PortfolioRemoveDraft,
} from '../../shared/copilot-messages';
import { normalizeSymbol, replaceSlash } from '../../shared/symbols';
import {
  firstPresent,
  isRecord,
  readList,
  readRecord,
  readText,
  toFiniteNumberOrNull,
} from '../../shared/value-readers';

const MAX_ROWS = 250;
const MAX_WARNINGS = 12;
const MAX_ROW_WARNINGS = 5;

/**
 * In order of preference: a null `averageCost` with a `price` of 12.5 gives 12.5.
 */
const costNames = ['averageCost', 'importPrice', 'positionPrice', 'price'];

const portfolioIntents: readonly PortfolioIntent[] = [
  'question',
  'import_positions',
  'remove_positions',
  'set_cash',
  'cancel',
  'unknown',
];

/** Text without a number is null, not 0, which would empty an account. */
function readAmount(value: unknown): number | null {
  // Trimming first makes ' 100 ' 100, and a blank text null.
  return toFiniteNumberOrNull(readText(value).trim());
}

/**
 * Only the boolean true confirms a draft. The text 'true' counts as false.
 */
function readCommon(draft: Record<string, unknown>) {
  return {
    warnings: readTextList(draft['warnings'], MAX_WARNINGS),
    readyToConfirm: draft['readyToConfirm'] === true,
  };
}

/**
 * Keeps a place for each row up to the limit, even for an unusable one: the entry 'NVDA', which
 * isn't a record, becomes a row with null fields.
 */
export function normalizeWatchlistPortfolioImportDraft(
  draft: unknown,
): PortfolioImportDraft | null {
  if (!isRecord(draft)) return null;
  const rows = readList(draft['positions']);
  const positions = rows.slice(0, MAX_ROWS).map((entry) => {
    const row = readRecord(entry);
    const symbol = row['symbol'] ?? null;
    return {
      symbol: symbol === null ? null : replaceSlash(readText(symbol)).trim().toUpperCase(),
      quantity: readAmount(row['quantity']),
      averageCost: readAmount(firstPresent(row, costNames)),
      warnings: readTextList(row['warnings'], MAX_ROW_WARNINGS),
    };
  });
  return { positions, cashBalance: readAmount(draft['cashBalance']), ...readCommon(draft) };
}

/**
 * Unlike the import, it drops empty symbols and duplicates.
 */
export function normalizeWatchlistPortfolioRemoveDraft(
  draft: unknown,
): PortfolioRemoveDraft | null {
  if (!isRecord(draft)) return null;
  const names = readList(draft['symbols']).map((name) => replaceSlash(readText(name)));
  // Duplicates are found only after normalizing, so 'brk.b ' and 'BRK.B' become one symbol. The
  // limit comes last, so that dropped names don't use it up.
  const symbols = [...new Set(names.map(normalizeSymbol))].filter(Boolean).slice(0, MAX_ROWS);
  return { symbols, ...readCommon(draft) };
}

/**
 * A draft without a readable balance is still returned, with a null balance.
 */
export function normalizeWatchlistPortfolioCashDraft(draft: unknown): PortfolioCashDraft | null {
  if (!isRecord(draft)) return null;
  return { cashBalance: readAmount(draft['cashBalance']), ...readCommon(draft) };
}

/** Returns the intent that the agent stated, else derives it from the drafts. */
export function normalizeWatchlistPortfolioIntent(
  intent: unknown,
  drafts: {
    portfolioImportDraft: PortfolioImportDraft | null;
    portfolioRemoveDraft: PortfolioRemoveDraft | null;
    portfolioCashDraft: PortfolioCashDraft | null;
  },
): PortfolioIntent {
  // ' Cancel ' matches 'cancel', while an unlisted word such as 'buy' is ignored and the drafts
  // decide.
  const named = readText(intent).trim().toLowerCase();
  const known = portfolioIntents.find((candidate) => candidate === named);
  if (known) return known;
  // An empty draft doesn't count. If several are filled, the import wins over the removal, and the
  // removal over the cash.
  if (drafts.portfolioImportDraft?.positions.length) return 'import_positions';
  if (drafts.portfolioRemoveDraft?.symbols.length) return 'remove_positions';
  // Compares with null because a balance of 0 is a valid request to set the cash. A missing draft
  // also ends up as null here, and gives 'question'.
  return (drafts.portfolioCashDraft?.cashBalance ?? null) === null ? 'question' : 'set_cash';
}
