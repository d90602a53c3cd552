/** What a person does by hand: sensible, but quick, and not always aware of what strategies do. */
import fc from 'fast-check';
import { ORDER_TYPES } from '../../../app/shared/manual-orders';
import type { TicketEntries } from '../page/screen/types';

/**
 * `does` tells the variants apart. Each generator below draws only some of them: trades and
 * cancels come from `personActs`, changes to the simulation from `enteringActs`, answers to
 * signals from `signalActs`. A new variant never occurs until one of them lists it.
 */
export type PersonAct =
  | { does: 'sends an order'; symbol: string; entries: TicketEntries; isDoubleClick: boolean }
  | { does: 'closes a position'; symbol: string; part: 'half' | 'all'; isDoubleClick: boolean }
  // `order` is its place among those that the screen lists.
  | { does: 'drags an order'; order: number; percent: number }
  | { does: 'resizes an order'; order: number; factor: number }
  | { does: 'cancels an order'; order: number }
  | { does: 'cancels leftover exits' }
  | { does: 'reviews a signal'; seconds: number; isDoubleClick: boolean }
  | { does: 'dismisses a signal' }
  | { does: 'enters a position'; symbol: string; quantity: number; price: number }
  | { does: 'removes a position'; symbol: string }
  | { does: 'resets the simulation' };

/**
 * Draws whole numbers and divides them, so `tenths(0.2, 2)` picks from 2 to 20 and gives 0.2, 0.3
 * and so on up to 2. The bounds must be whole tenths, as `fc.integer` refuses fractions.
 */
const tenths = (min: number, max: number) =>
  fc.integer({ min: min * 10, max: max * 10 }).map((value) => value / 10);

/**
 * Three of four orders buy. Both exits can be null independently, so an order has both, one or
 * neither.
 */
const entries = fc.record<TicketEntries>({
  side: fc.constantFrom('buy', 'buy', 'buy', 'sell'),
  orderType: fc.constantFrom(...ORDER_TYPES),
  quantity: fc.integer({ min: 1, max: 40 }),
  pricePercent: tenths(-1, 1),
  locksPrice: fc.boolean(),
  stopLossPercent: fc.option(tenths(0.2, 2)),
  takeProfitPercent: fc.option(tenths(0.2, 2)),
});

/**
 * Because of the cast, the compiler checks the name in `does` but not whether `details` has the
 * fields of that variant.
 */
const act = (weight: number, does: PersonAct['does'], details: object) => ({
  weight,
  arbitrary: fc.record({ does: fc.constant(does), ...details }) as fc.Arbitrary<PersonAct>,
});

export function personActs(symbols: readonly string[]): fc.Arbitrary<PersonAct> {
  const symbol = fc.constantFrom(...symbols);
  // From 0 to 5, drawn without knowing how many orders are listed, so it can point past the last
  // one.
  const order = fc.nat({ max: 5 });
  const isDoubleClick = fc.boolean();
  const part = fc.constantFrom('half', 'all');
  // The weights add up to 12: a third of the acts send an order, a quarter close a position.
  return fc.oneof(
    act(4, 'sends an order', { symbol, entries, isDoubleClick }),
    act(3, 'closes a position', { symbol, part, isDoubleClick }),
    act(2, 'drags an order', { order, percent: tenths(-1, 1) }),
    act(1, 'resizes an order', { order, factor: fc.constantFrom(0.5, 2) }),
    act(1, 'cancels an order', { order }),
    act(1, 'cancels leftover exits', {}),
  );
}

/** What changes the simulation without a trade. */
export const enteringActs = (symbols: readonly string[]): fc.Arbitrary<PersonAct> =>
  fc.oneof(
    act(2, 'enters a position', {
      symbol: fc.constantFrom(...symbols),
      quantity: fc.integer({ min: 1, max: 60 }),
      price: fc.integer({ min: 50, max: 200 }),
    }),
    act(1, 'removes a position', { symbol: fc.constantFrom(...symbols) }),
    act(1, 'resets the simulation', {}),
  );

/** Answers to the signals of Python strategies. Some orders are sent long after their signal. */
export const signalActs: fc.Arbitrary<PersonAct> = fc.oneof(
  act(8, 'reviews a signal', {
    seconds: fc.constantFrom(1, 1, 1, 30, 300),
    isDoubleClick: fc.boolean(),
  }),
  act(1, 'dismisses a signal', {}),
);
