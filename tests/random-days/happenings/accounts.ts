/** What the user changes in the settings and in the simulation. */
import fc from 'fast-check';
import { ACCOUNTS } from '../brokers/broker';
import { symbol } from '../day/symbols';
import { defineHappening, type Scene } from './happening';

/** As the copilot and the settings do once the user has confirmed it. */
async function changeSimulation({ computer }: Scene, route: string, body: object): Promise<void> {
  await computer.startServer();
  await computer.letTimePass(computer.post(`/api/simulation-broker/${route}`, body));
}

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
      averageCost: fc.integer({ min: 50, max: 200 }),
    },
    run: (scene, position) =>
      changeSimulation(scene, 'import-portfolio', { positions: [position] }),
  }),
  'person removes a position': defineHappening({
    details: { symbol },
    run: (scene, details) =>
      changeSimulation(scene, 'remove-positions', { symbols: [details.symbol] }),
  }),
  'person resets the simulation': defineHappening({
    run: (scene) => changeSimulation(scene, 'reset', {}),
  }),
};
