/** What the user does with client strategies. */
import { defineHappening } from './happening';

export const strategyHappenings = {
  'person approves': defineHappening({
    weight: 2,
    run({ computer, window }) {
      const [approval] = window?.listApprovals() ?? [];
      if (approval) computer.person.approve(window!, approval);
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
