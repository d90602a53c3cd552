import fc from 'fast-check';
import { symbol } from '../day/symbols';
import { edits, type Edit } from '../strategies/book';
import { defineHappening } from './happening';

export const strategyHappenings = {
  'person approves': defineHappening({
    weight: 2,
    async run({ computer, window }) {
      const [approval] = window?.listApprovals() ?? [];
      if (approval) await computer.person.approve(window!, approval);
    },
  }),
  'person selects a share': defineHappening({
    details: { symbol },
    run: ({ window }, details) => window?.selectSymbol(details.symbol),
  }),
  'strategy changes': defineHappening({
    details: {
      strategy: fc.nat({ max: 4 }),
      edit: fc.constantFrom(...(Object.keys(edits) as Edit[])),
    },
    run({ computer }, { strategy, edit }) {
      const { ids } = computer.strategies;
      return computer.editStrategy(ids[strategy % ids.length]!, edit);
    },
  }),
  'person rejects': defineHappening({
    run: ({ window }) =>
      window
        ?.listApprovals()
        .slice(0, 1)
        .forEach(({ id }) => window.reject(id)),
  }),
};
