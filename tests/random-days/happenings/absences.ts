/** Why strategies can't decide for a while. */
import fc from 'fast-check';
import { defineHappening } from './happening';
import { periodOf } from './market';

const seconds = fc.integer({ min: 10, max: 300 });

export const absences = {
  'computer sleeps': defineHappening({
    details: { seconds: fc.integer({ min: 5, max: 600 }) },
    run: ({ clock }, { seconds }) => clock.sleepUntil(clock.now + seconds * 1000),
  }),
  'server is killed': defineHappening({
    details: { seconds: fc.integer({ min: 1, max: 60 }) },
    run({ computer, clock }, { seconds }) {
      computer.killServer();
      clock.after(seconds * 1000, () => void computer.startServer());
    },
  }),
  'app is closed': defineHappening({
    details: { seconds: fc.constantFrom(30, 300, 3600) },
    run({ computer, clock }, { seconds }) {
      computer.closeApp();
      clock.after(seconds * 1000, () => void computer.openApp());
    },
  }),
  'live prices come late': defineHappening({
    details: { seconds },
    run: (scene, details) =>
      scene.market.feedFaults.push({ ...periodOf(scene, details), isMissing: false }),
  }),
  'live prices are missing': defineHappening({
    details: { seconds, isAway: fc.boolean() },
    run: (scene, { isAway, ...details }) =>
      scene.market.feedFaults.push({ ...periodOf(scene, details), isMissing: true, isAway }),
  }),
};
