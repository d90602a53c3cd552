import fc from 'fast-check';
import { symbol } from '../day/symbols';
import { edits, type Edit } from '../strategies/book';
import { percents } from '../variants';
import { defineHappening, pick, place } from './happening';

export const strategyHappenings = {
  'person answers': defineHappening({
    weight: 3,
    details: { approves: fc.constantFrom(true, true, false), count: fc.constantFrom(1, 1, 3) },
    async run({ computer: { person }, window }, { approves, count }) {
      for (const asked of window?.readStrategies().approvals.slice(0, count) ?? [])
        if (approves) await person.approve(window!, asked);
        else person.reject(window!, asked);
    },
  }),
  'person selects a share': defineHappening({
    details: { symbol },
    run: ({ window }, details) => window?.selectSymbol(details.symbol),
  }),
  'person asks for an alert': defineHappening({
    details: { symbol, side: fc.constantFrom('above', 'below'), percent: percents(0, 0.5) },
    run({ computer, clock, market, window }, { percent, ...alert }) {
      // Each browser has its own.
      if (!window?.isOwn) return;
      const price = market.latestPrice(alert.symbol, clock.now);
      const level = price * (1 + (percent / 100) * (alert.side === 'above' ? 1 : -1));
      const id = window.armAlert({ ...alert, level });
      computer.person.alerts.push({ ...alert, level, id, at: clock.now });
    },
  }),
  'strategy changes': defineHappening({
    weight: 2,
    details: {
      /** One whose order waits comes first. */
      place,
      edit: fc.constantFrom(...(Object.keys(edits) as Edit[])),
      pauseSeconds: fc.constantFrom(10, 90, 3600),
    },
    async run({ computer, clock, window }, { edit, pauseSeconds, ...details }) {
      const [asked] = window?.readStrategies().approvals ?? [];
      const id = asked?.strategyId ?? pick(computer.strategies.ids, details.place)!;
      await computer.editStrategy(id, edit);
      if (edit === 'is paused')
        clock.after(pauseSeconds * 1000, () => void computer.editStrategy(id, 'is resumed'));
    },
  }),
};
