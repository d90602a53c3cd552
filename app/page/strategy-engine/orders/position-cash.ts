import type {
  ClientStrategyDefinition,
  StrategyParameter,
} from '../../../shared/client-strategies';
import { readText, toAmountOrNull } from '../../../shared/value-readers';

/** Accepts numbers and numeric text above 0. Returns null for anything else. */
export function toPositive(value: unknown): number | null {
  const number = toAmountOrNull(value);
  return number !== null && number > 0 ? number : null;
}

/**
 * Returns the whole shares that the cash buys: 0 if it is too little for one, null without a price.
 */
export function sharesFor(cash: number | null, price: number | null): number | null {
  return cash && price && price > 0 ? Math.floor(cash / price) : null;
}

/** People and agents write strategies, so the parameter has several names. */
export function isPositionCashParameter({
  key,
  label,
  description,
  unit,
}: StrategyParameter): boolean {
  const name = readText(key)
    .toLowerCase()
    .replace(/[^a-z\d]/g, '');
  const [title, details] = [label, description].map((text) => readText(text).toLowerCase()) as [
    string,
    string,
  ];
  return (
    ['positioncash', 'initialcash', 'positionsizecash'].includes(name) ||
    title.includes('position cash') ||
    details.includes('initial cash') ||
    details.includes('starting capital') ||
    (readText(unit).trim() === '$' &&
      (title.includes('position') || details.includes('position size')))
  );
}

/** Returns the cash per position in dollars, from whichever field of the definition holds it. */
export function resolvePositionCash(
  definition: ClientStrategyDefinition | undefined,
): number | null {
  const { initialCash, parameters, entry } = definition ?? {};
  const parameter = Array.isArray(parameters) && parameters.find(isPositionCashParameter);
  const isQuantityCash = entry?.quantityMode === 'position_size';
  return (
    toPositive(initialCash) ??
    toPositive(parameter ? parameter.value : null) ??
    toPositive(isQuantityCash ? entry.quantity : null)
  );
}
