import fc from 'fast-check';
import { defineHappening } from './happening';

export const computerHappenings = {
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
  'person looks at another screen': defineHappening({
    weight: 3,
    details: { seconds: fc.constantFrom(60, 300, 900) },
    run: ({ window }, { seconds }) => window?.lookElsewhere(seconds),
  }),
  'app is closed': defineHappening({
    details: { seconds: fc.constantFrom(30, 300, 3600) },
    run({ computer, clock }, { seconds }) {
      computer.closeApp();
      clock.after(seconds * 1000, () => void computer.openApp());
    },
  }),
  'window opens': defineHappening({ run: ({ computer }) => computer.openWindow() }),
  'window closes': defineHappening({
    run: ({ computer, window }) => window && computer.closeWindow(window),
  }),
  'window reloads': defineHappening({
    run({ computer, window }) {
      if (!window) return;
      computer.closeWindow(window);
      return computer.openWindow();
    },
  }),
  'window loses its connection': defineHappening({
    details: { seconds: fc.constantFrom(1, 1, 180) },
    run: ({ window }, { seconds }) => window?.loseConnection(seconds),
  }),
};
