/*
 * Turns the untyped body of a prediction request into checked values, or throws an
 * `InvalidInputError` that names the field at fault. The fields are read first, then the numbers
 * are checked against their limits, and the reference price is taken last from the context that
 * the caller sent.
 */
import type { DirectionContextMode } from '../../shared/direction-predictions';
import { InvalidInputError } from '../../shared/errors';
import { isRecord, readRecord, toFiniteNumberOrNull } from '../../shared/value-readers';
import { readDirectionSettings } from '../config';
import { readChoice, readContext, readCustomText, readSymbol } from '../request-fields';

/**
 * There are replays for 5 and 10 only; 15 and 30 are accepted too, but `planForRegime` gives them
 * the general pack.
 */
const horizons = [5, 10, 15, 30];
const contextModes: DirectionContextMode[] = ['bars_only_ohlcv', 'edge_signal_pack'];

/**
 * Derived from the reader, so a field added there appears in the type as well.
 */
export type DirectionRequest = ReturnType<typeof readDirectionRequest>;

export function readDirectionRequest(body: unknown) {
  const { contextMode, customTextLimit } = readDirectionSettings();
  const fields = readRecord(body);
  const request = {
    symbol: readSymbol(fields),
    context: readContext(fields),
    language: readChoice(fields, 'language', ['en', 'he'], 'en'),
    provider: readChoice(fields, 'provider', ['codex', 'claude'], 'codex'),
    contextMode: readChoice(fields, 'contextMode', contextModes, contextMode),
    horizonMinutes: toFiniteNumberOrNull(fields['horizonMinutes']) ?? 0,
    targetPercent: toFiniteNumberOrNull(fields['targetPercent']) ?? 0,
  };
  // A missing or unreadable horizon has become 0 above, which is not in the list and so is
  // rejected here.
  if (!horizons.includes(request.horizonMinutes)) {
    throw new InvalidInputError('horizonMinutes must be one of 5, 10, 15, or 30');
  }
  // Rejects the 0 of a missing target too, while exactly 10 passes.
  if (!(request.targetPercent > 0 && request.targetPercent <= 10)) {
    throw new InvalidInputError('targetPercent must be a positive number no greater than 10');
  }
  // No prompt uses it, but older callers rely on the validation.
  readCustomText(fields, customTextLimit);
  return { ...request, referencePrice: readLastPrice(request.context) };
}

/**
 * A snapshot that is no record, a price that is no number and a price of 0 or less all end in the
 * same error, so a prediction never starts without a usable price.
 */
function readLastPrice({ symbolSnapshot }: Record<string, unknown>): number {
  const price = isRecord(symbolSnapshot) ? toFiniteNumberOrNull(symbolSnapshot['lastPrice']) : null;
  if (price !== null && price > 0) return price;
  throw new InvalidInputError('context.symbolSnapshot.lastPrice must be a valid positive number');
}
