/** When a strategy's rule acts. Each entry says it in people's code, and again for the judge. */
import fc from 'fast-check';
import { percents, type Kind, type VariantOf } from '../variants';

interface SymbolMoment {
  price: number;
  /** When the day began. */
  startPrice: number;
}

/** What a strategy may see at one moment. */
export interface Moment extends SymbolMoment {
  /** Returns the highest price that it has seen. */
  findHighest: () => number;
  previousClose: number;
  /** Null without a position. */
  gain: number | null;
  /** A share that it doesn't trade. */
  other: SymbolMoment;
}

interface ConditionType<Details extends object> extends Kind<Details> {
  /** In JavaScript, with the names that `writeRules` declares. */
  write(details: Details): string;
  holds(details: Details, moment: Moment): boolean;
}

const define = <Details extends object>(type: ConditionType<Details>) => type;

const percent = percents(-0.3, 0.3);

const level = define({
  weight: 8,
  details: { percent, side: fc.constantFrom('above', 'below') },
  write: (details) =>
    `price ${details.side === 'above' ? '>' : '<'} startPrice * ${1 + details.percent / 100}`,
  holds({ side, ...details }, { price, startPrice }) {
    const beyond = price - startPrice * (1 + details.percent / 100);
    return side === 'above' ? beyond > 0 : beyond < 0;
  },
});

export const entryConditions = {
  'price has a level': level,
  'price of another share is above': define({
    weight: 2,
    details: { percent },
    write: (details) => `other.price > otherStartPrice * ${1 + details.percent / 100}`,
    holds: (details, { other }) => other.price > other.startPrice * (1 + details.percent / 100),
  }),
  /** It hardly ever has, but a split makes it seem so wherever old and new prices mix. */
  'price has halved or doubled': define({
    write: () => 'closes.some((close) => price < close * 0.6 || price > close * 1.6)',
    holds: (_, { price, previousClose }) =>
      price < previousClose * 0.65 || price > previousClose * 1.55,
  }),
};

export const exitConditions = {
  'price has a level': level,
  'position has gained': define({
    weight: 12,
    details: { percent: percents(0.1, 0.5) },
    write: ({ percent }) => `gain >= ${percent}`,
    holds: ({ percent }, { gain }) => gain !== null && gain >= percent,
  }),
  'price has fallen from its highest': define({
    weight: 4,
    details: { percent: percents(0.2, 1) },
    write: ({ percent }) => `price < high * ${1 - percent / 100}`,
    holds: ({ percent }, { price, findHighest }) => price < findHighest() * (1 - percent / 100),
  }),
};

export type Condition = VariantOf<typeof entryConditions> | VariantOf<typeof exitConditions>;

const typeOf = ({ kind }: Condition) =>
  ({ ...entryConditions, ...exitConditions })[kind] as ConditionType<Condition>;

export const writeCondition = (condition: Condition) => typeOf(condition).write(condition);

export const holds = (condition: Condition) => (moment: Moment) =>
  typeOf(condition).holds(condition, moment);
