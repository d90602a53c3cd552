import fc from 'fast-check';
import { isRegularSession } from '../../../app/shared/trading-calendar';
import { symbol } from '../day/symbols';
import { closeOf } from '../day/times';
import { TICK_MS } from '../market/market';
import { percents } from '../variants';
import { defineHappening, type Scene } from './happening';

/** From the close to the figures. */
const FIGURES_MS = 5 * 60_000;

/** From the next trade on. */
const nextOf = ({ clock }: Scene) => clock.now + 1;
export const periodOf = (scene: Scene, details: { seconds: number }) => ({
  from: nextOf(scene),
  to: nextOf(scene) + details.seconds * 1000,
});

export const marketHappenings = {
  'price jumps': defineHappening({
    weight: 2,
    details: { symbol, percent: percents(-4, 4) },
    run: (scene, details) => scene.market.moves.push({ ...details, at: nextOf(scene) }),
  }),
  'price is wrong for a moment': defineHappening({
    details: { symbol, percent: fc.constantFrom(-50, -10, 10, 100) },
    run(scene, { symbol: name, percent }) {
      const at = nextOf(scene);
      const tick = Math.ceil(at / TICK_MS) * TICK_MS;
      // An auction sets the session's last price.
      if (isRegularSession(tick) && !isRegularSession(tick + TICK_MS)) return;
      const back = (1 / (1 + percent / 100) - 1) * 100;
      scene.market.moves.push(
        { symbol: name, percent, at },
        { symbol: name, percent: back, at: at + TICK_MS },
      );
    },
  }),
  "a company's figures come out after the close": defineHappening({
    details: { symbol, percent: fc.constantFrom(-8, -8, -3, 8) },
    run(scene, details) {
      const at = Math.max(nextOf(scene), closeOf(scene.clock.now) + FIGURES_MS);
      scene.market.moves.push({ ...details, at });
    },
  }),
  'trading halts': defineHappening({
    // The longest ones last until the day's end, and so beyond the close.
    details: { symbol, seconds: fc.oneof(fc.integer({ min: 60, max: 600 }), fc.constant(1200)) },
    run: (scene, details) => scene.market.halts.push({ ...details, ...periodOf(scene, details) }),
  }),
};
