import fc from 'fast-check';
import { defineHappening } from './happening';

export const computerHappenings = {
  'person looks at another screen': defineHappening({
    weight: 3,
    details: { seconds: fc.constantFrom(60, 300, 900), isEverywhere: fc.boolean() },
    run({ computer, window }, { seconds, isEverywhere }) {
      for (const one of isEverywhere ? computer.windows : [window]) one?.lookElsewhere(seconds);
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
