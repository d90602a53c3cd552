/*
 * Changes what the user has open or looks at, by way of the computer's list of windows. The
 * scene's window is undefined when all are closed, so what needs one is then skipped.
 */
import fc from 'fast-check';
import { Browser } from '../page/browser';
import { defineHappening } from './happening';

export const computerHappenings = {
  'person looks at another screen': defineHappening({
    weight: 3,
    details: { seconds: fc.constantFrom(60, 300, 900), isEverywhere: fc.boolean() },
    run({ computer, window }, { seconds, isEverywhere }) {
      for (const one of isEverywhere ? computer.windows : [window]) one?.lookElsewhere(seconds);
    },
  }),
  /** Both at once is a reload. */
  'window closes or opens': defineHappening({
    weight: 3,
    details: { closes: fc.boolean(), opens: fc.boolean() },
    // Closing comes first, so a reload replaces the window instead of adding one. With no window
    // to close, opening still adds one.
    run({ computer, window }, { closes, opens }) {
      if (closes && window) computer.closeWindow(window);
      return opens && computer.openWindow();
    },
  }),
  'person opens the app in another browser': defineHappening({
    run: ({ computer }) => computer.openWindow(new Browser()),
  }),
  'window loses its connection': defineHappening({
    details: { seconds: fc.constantFrom(1, 1, 180) },
    run: ({ window }, { seconds }) => window?.loseConnection(seconds),
  }),
};
