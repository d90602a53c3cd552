import fc from 'fast-check';
import { symbol } from '../day/symbols';
import { TICK_MS } from '../market/market';
import { percents } from '../variants';
import { defineHappening } from './happening';

const seconds = fc.integer({ min: 10, max: 300 });

export const marketHappenings = {
  'price jumps': defineHappening({
    weight: 2,
    details: { symbol, percent: percents(-4, 4) },
    plan: ({ moves }, details, { from }) => void moves.push({ ...details, at: from }),
  }),
  'price is wrong for a moment': defineHappening({
    details: { symbol, percent: fc.constantFrom(-50, -10, 10, 100) },
    plan({ moves }, { symbol: name, percent }, { from: at }) {
      const back = (1 / (1 + percent / 100) - 1) * 100;
      moves.push({ symbol: name, percent, at }, { symbol: name, percent: back, at: at + TICK_MS });
    },
  }),
  'trading halts': defineHappening({
    // The longest ones last until the day's end, and so beyond the close.
    details: { symbol, seconds: fc.oneof(fc.integer({ min: 60, max: 600 }), fc.constant(1200)) },
    plan: ({ halts }, { symbol: name }, period) => void halts.push({ symbol: name, ...period }),
  }),
  'live prices come late': defineHappening({
    details: { seconds },
    plan: ({ feedFaults }, _, period) => void feedFaults.push({ ...period, isMissing: false }),
  }),
  'live prices are missing': defineHappening({
    details: { seconds, isAway: fc.boolean() },
    plan: ({ feedFaults }, { isAway }, period) =>
      void feedFaults.push({ ...period, isMissing: true, isAway }),
  }),
};
