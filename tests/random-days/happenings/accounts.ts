/** What the user changes in the settings and in the simulation. */
import fc from 'fast-check';
import { ACCOUNTS } from '../brokers/broker';
import { symbol } from '../day/symbols';
import { defineHappening } from './happening';

export const accountHappenings = {
  'person chooses an account': defineHappening({
    weight: 3,
    details: { account: fc.constantFrom(...ACCOUNTS) },
    run: ({ computer }, { account }) => computer.chooseAccount(account),
  }),
  'another login answers at the port of IB': defineHappening({
    weight: 2,
    run: ({ computer }) => computer.changeIbLogin(),
  }),
  'person changes the simulation': defineHappening({
    weight: 3,
    details: {
      /** As the copilot and the settings do once the user has confirmed it. */
      change: fc.constantFrom('import-portfolio', 'remove-positions', 'reset'),
      symbol,
      quantity: fc.integer({ min: 1, max: 60 }),
      averageCost: fc.integer({ min: 50, max: 200 }),
    },
    async run({ computer }, { change, ...position }) {
      const body = { positions: [position], symbols: [position.symbol] };
      await computer.startServer();
      await computer.ask(`/api/simulation-broker/${change}`, body);
    },
  }),
};
