import type {
  ClientStrategyDefinition,
  StrategyParameter,
} from '../../../shared/client-strategies';
import { readText, toAmountOrNull } from '../../../shared/value-readers';

/** Numbers and numeric texts above 0; null for anything else. */
export function toPositive(value: unknown): number | null {
  const number = toAmountOrNull(value);
  return number !== null && number > 0 ? number : null;
}

/** Whole shares that the cash buys; null when that isn't even one, or when there is no price. */
export function sharesFor(cash: number | null, price: number | null): number | null {
  if (!cash || !price || price < 0) return null;
  return toPositive(Math.floor(cash / price));
}

/** Strategies are written by people and agents: the parameter goes by several names. */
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

/** Returns the dollars per position, from whichever field of the definition holds them. */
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
