/** Validates requests that enter positions and cash by hand. Throws for the first invalid field. */
import { InvalidInputError } from '../../../shared/errors';
import { canonicalSymbol, normalizeSymbol } from '../../../shared/symbols';
import { firstPresent, readRecord, readText, toAmountOrNull } from '../../../shared/value-readers';
import { hasOversizedFigure } from '../../figure-limit';
import { roundMoney, roundPrice, roundQuantity } from './figures';

const MAX_ENTRIES = 250;
const MAX_SOURCE = 80;

type Fields = Record<string, unknown>;

/**
 * A checked entry. The quantity is negative for a short position and never zero, and the average
 * cost is above zero. The other two prices are null when the request gives no usable value.
 */
export interface ImportedPosition {
  symbol: string;
  quantity: number;
  averageCost: number;
  marketPrice: number | null;
  previousClose: number | null;
}

/** Who requested the change: usually the copilot, after the user has approved it. */
function readSource({ source }: Fields): string {
  // Trims before cutting, so leading spaces don't use up the 80 characters. An empty result also
  // becomes `copilot`.
  return readText(source).trim().slice(0, MAX_SOURCE) || 'copilot';
}

/**
 * Returns null for a price that is missing, unreadable, zero, negative or rounded down to zero.
 * The caller decides whether that is an error.
 */
function readPrice(fields: Fields, ...names: string[]): number | null {
  const price = roundPrice(toAmountOrNull(firstPresent(fields, names)) ?? 0);
  return price > 0 ? price : null;
}

/** Reads 1 to 250 entries with distinct symbols. */
function readEntries<Entry extends { symbol: string }>(
  list: unknown,
  texts: { none: string; tooMany: string; duplicate: string },
  read: (entry: unknown, place: number) => Entry,
): Entry[] {
  if (!Array.isArray(list) || list.length === 0) throw new InvalidInputError(texts.none);
  if (list.length > MAX_ENTRIES) throw new InvalidInputError(texts.tooMany);
  const symbols = new Set<string>();
  // Stops at the first entry that throws. Places count from 1, for use in the messages.
  return list.map((item, index) => {
    const entry = read(item, index + 1);
    // Compares canonical symbols, so two spellings of the same symbol count as duplicates.
    const key = canonicalSymbol(entry.symbol);
    if (symbols.has(key))
      throw new InvalidInputError(`${texts.duplicate} contains duplicate symbol ${entry.symbol}.`);
    symbols.add(key);
    return entry;
  });
}

/** Also accepts the field names that other brokers and programs use. */
function readPosition(entry: unknown, place: number): ImportedPosition {
  const fields = readRecord(entry);
  const symbol = normalizeSymbol(fields['symbol']);
  if (!symbol) {
    throw new InvalidInputError(`Imported position #${place} is missing a valid symbol.`);
  }
  // An unreadable value isn't passed over for the next name: a quantity of `abc` beside 5 `shares`
  // is rejected.
  const size = firstPresent(fields, ['quantity', 'position', 'shares']);
  const quantity = roundQuantity(toAmountOrNull(size) ?? 0);
  // Tested after rounding, so a quantity too small to survive it is rejected too. A negative one
  // is accepted as a short position.
  if (quantity === 0) {
    throw new InvalidInputError(`Imported position ${symbol} must have a non-zero quantity.`);
  }
  const averageCost = readPrice(
    fields,
    'averageCost',
    'avgCost',
    'avgEntryPrice',
    'costBasis',
    'importPrice',
    'positionPrice',
    'price',
  );
  // The cost is required, while the market price and previous close may stay null.
  if (averageCost === null) {
    throw new InvalidInputError(`Imported position ${symbol} must include a position price.`);
  }
  const marketPrice = readPrice(fields, 'marketPrice', 'currentPrice', 'lastPrice');
  const previousClose = readPrice(fields, 'previousClose', 'prevClose');
  // Figures that are finite alone can overflow once multiplied, as 1e200 shares at 1e200 would.
  if (hasOversizedFigure(quantity, averageCost, marketPrice, previousClose)) {
    throw new InvalidInputError(
      `Imported position ${symbol} has a quantity or price that is too large.`,
    );
  }
  return { symbol, quantity, averageCost, marketPrice, previousClose };
}

/** Without a `cashBalance`, the account's stays as it is. */
export function readPortfolioImport(body: unknown) {
  const fields = readRecord(body);
  const texts = {
    none: 'At least one imported position is required.',
    tooMany: `Simulation portfolio import supports up to ${MAX_ENTRIES} positions.`,
    duplicate: 'Imported portfolio',
  };
  const positions = readEntries(fields['positions'], texts, readPosition);
  // A missing, null or empty balance means no change. Anything else must be readable, so `false`
  // is rejected, not ignored.
  const cash = fields['cashBalance'] ?? '';
  const cashBalance = toAmountOrNull(cash);
  if ((cash !== '' && cashBalance === null) || hasOversizedFigure(cashBalance)) {
    throw new InvalidInputError('Simulation portfolio import cash balance must be a valid number.');
  }
  // Null must stay distinct from 0, which would empty the cash balance. A balance of 20000.129 is
  // rounded to 20000.13.
  return {
    positions,
    cashBalance: cashBalance === null ? null : roundMoney(cashBalance),
    source: readSource(fields),
  };
}

/**
 * Checks only the form of the symbols. Whether they are held is decided when the removal is
 * applied.
 */
export function readRemoval(body: unknown) {
  const fields = readRecord(body);
  const texts = {
    none: 'At least one symbol is required to remove positions.',
    tooMany: `Simulation portfolio removal supports up to ${MAX_ENTRIES} symbols.`,
    duplicate: 'Removal request',
  };
  // Wraps each symbol in an object, because `readEntries` looks for duplicates by the `symbol`
  // field.
  const entries = readEntries(fields['symbols'], texts, (entry, place) => {
    const symbol = normalizeSymbol(entry);
    if (symbol) return { symbol };
    throw new InvalidInputError(`Removed position #${place} is missing a valid symbol.`);
  });
  return { symbols: entries.map(({ symbol }) => symbol), source: readSource(fields) };
}

/**
 * The balance is required here, unlike in an import. It may be negative.
 */
export function readCashUpdate(body: unknown) {
  const fields = readRecord(body);
  const cashBalance = toAmountOrNull(fields['cashBalance']);
  if (cashBalance === null || hasOversizedFigure(cashBalance)) {
    throw new InvalidInputError('Simulation cash update requires a valid cash balance.');
  }
  return { cashBalance: roundMoney(cashBalance), source: readSource(fields) };
}
