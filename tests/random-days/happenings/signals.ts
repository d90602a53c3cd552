/** How the user answers the signals of Python strategies. Some orders are sent long after their signal. */
import fc from 'fast-check';
import { defineHappening, pick, place } from './happening';

const MAX_SIGNAL_WAIT_MS = 90_000;

export const signalHappenings = {
  'person answers a signal': defineHappening({
    weight: 9,
    details: {
      seconds: fc.constantFrom(1, 1, 1, 30, 300),
      isDoubleClick: fc.boolean(),
      /** Some only look at its order, and the signal has to come again. */
      answer: fc.constantFrom('sends', 'sends', 'sends', 'sends', 'looks', 'looks', 'dismisses'),
      /** By how much an entry is to be cheaper. */
      limitPercent: fc.constantFrom(null, null, 0.1, 0.5, 6),
    },
    async run({ computer, clock, window }, { seconds, isDoubleClick, answer, limitPercent }) {
      const { person } = computer;
      const until = clock.now + MAX_SIGNAL_WAIT_MS;
      while (window?.listSignals().length === 0 && clock.now < until) await person.look();
      const signal = window?.listSignals()[0];
      if (!signal) return;
      if (answer === 'dismisses') return window.dismissSignal(signal);
      window.approveSignal(signal);
      await person.look(seconds * 1000);
      if (limitPercent && signal.kind === 'entry') {
        const pricePercent = signal.side === 'buy' ? -limitPercent : limitPercent;
        window.enter({ orderType: 'limit', pricePercent });
        await person.look();
      }
      if (answer === 'sends') await person.click(window, isDoubleClick);
    },
  }),
  'person stops a Python strategy, or starts it again': defineHappening({
    weight: 2,
    details: { place },
    async run({ computer: { lab, startServer } }, details) {
      await startServer();
      await lab.switch(pick(lab.strategies, details.place)!);
    },
  }),
};
