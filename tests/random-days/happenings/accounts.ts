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
  'person enters a position': defineHappening({
    details: {
      symbol,
      quantity: fc.integer({ min: 1, max: 60 }),
      price: fc.integer({ min: 50, max: 200 }),
    },
    run: ({ window }, position) => window?.enterPosition(position),
  }),
  'person removes a position': defineHappening({
    details: { symbol },
    run: ({ window }, details) => window?.removePosition(details.symbol),
  }),
  'person resets the simulation': defineHappening({
    run: ({ window }) => window?.resetSimulation(),
  }),
};
