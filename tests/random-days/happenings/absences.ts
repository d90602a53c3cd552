/** Why strategies can't decide for a while. */
import fc from 'fast-check';
import { defineHappening } from './happening';
import { periodOf } from './market';

/**
 * Takes away the waking computer, its server or its live prices for a drawn number of seconds.
 * Only the server's end schedules its own recovery here; the other two hand their length to the
 * clock or the market.
 */
export const absences = {
  'computer sleeps': defineHappening({
    details: { seconds: fc.integer({ min: 5, max: 600 }) },
    run: ({ clock }, { seconds }) => clock.sleepUntil(clock.now + seconds * 1000),
  }),
  'server ends': defineHappening({
    weight: 2,
    details: { seconds: fc.constantFrom(1, 30, 300, 3600), closesWindows: fc.boolean() },
    run({ computer, clock }, { seconds, closesWindows }) {
      if (closesWindows) computer.closeApp();
      else computer.killServer();
      // If the app is back by then, `openApp` keeps the running server, and adds windows only if
      // none of the app's own is left.
      clock.after(seconds * 1000, () => void computer.openApp());
    },
  }),
  'live prices fail': defineHappening({
    weight: 2,
    details: {
      seconds: fc.integer({ min: 10, max: 300 }),
      fault: fc.constantFrom('late', 'late', 'missing', 'away'),
    },
    run: (scene, { fault, ...details }) =>
      scene.market.feedFaults.push({ ...periodOf(scene, details), fault }),
  }),
};
