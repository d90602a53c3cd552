/** When a strategy's rule acts. Each entry says it in people's code, and again for the judge. */
import { percents, type Kind, type VariantOf } from '../variants';

/** What a strategy may see at one moment. */
export interface Moment {
  price: number;
  /** When the day began. */
  startPrice: number;
  /** Returns the highest price that it has seen. */
  findHighest: () => number;
  previousClose: number;
  /** Null without a position. */
  averagePrice: number | null;
}

interface ConditionType<Details extends object> extends Kind<Details> {
  /** In JavaScript, with the names that `writeRules` declares. */
  write(details: Details, startPrice: number): string;
  holds(details: Details, moment: Moment): boolean;
}

const define = <Details extends object>(type: ConditionType<Details>) => type;

/** As people write a price. */
const levelOf = (startPrice: number, percent: number) =>
  Math.round(startPrice * (1 + percent / 100) * 100) / 100;

const levels = {
  'price is above': define({
    weight: 4,
    details: { percent: percents(-0.3, 0.3) },
    write: ({ percent }, startPrice) => `price > ${levelOf(startPrice, percent)}`,
    holds: ({ percent }, { price, startPrice }) => price > levelOf(startPrice, percent),
  }),
  'price is below': define({
    weight: 4,
    details: { percent: percents(-0.3, 0.3) },
    write: ({ percent }, startPrice) => `price < ${levelOf(startPrice, percent)}`,
    holds: ({ percent }, { price, startPrice }) => price < levelOf(startPrice, percent),
  }),
};

export const entryConditions = {
  ...levels,
  /** It hardly ever has, but a split makes it seem so wherever old and new prices mix. */
  'price has halved or doubled': define({
    write: () => 'closes.some((close) => price < close * 0.6 || price > close * 1.6)',
    holds: (_, { price, previousClose }) =>
      price < previousClose * 0.65 || price > previousClose * 1.55,
  }),
};

export const exitConditions = {
  ...levels,
  'position has gained': define({
    weight: 12,
    details: { percent: percents(0.1, 0.5) },
    write: ({ percent }) => `gain >= ${percent}`,
    holds: ({ percent }, { price, averagePrice }) =>
      averagePrice !== null && (price / averagePrice - 1) * 100 >= percent,
  }),
  'price has fallen from its highest': define({
    weight: 4,
    details: { percent: percents(0.2, 1) },
    write: ({ percent }) => `price < high * ${1 - percent / 100}`,
    holds: ({ percent }, { price, findHighest }) => price < findHighest() * (1 - percent / 100),
  }),
};

export type Condition = VariantOf<typeof entryConditions> | VariantOf<typeof exitConditions>;

export const conditionOf = ({ kind }: Condition) =>
  ({ ...entryConditions, ...exitConditions })[kind] as ConditionType<Condition>;
