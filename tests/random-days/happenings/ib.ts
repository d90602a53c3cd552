/** What goes wrong at Interactive Brokers with an order, or for a while. */
import fc from 'fast-check';
import type { DayIb } from '../brokers/ib';
import { symbol } from '../day/symbols';
import { defineFault, defineHappening, defineLongFault, doForAWhile } from './happening';

/**
 * Makes the gateway or network of `computer.ib` refuse, delay, repeat or withhold things,
 * whichever account is active. What lasts goes through `doForAWhile`, which calls one function
 * with true and later with false, after two minutes unless another length is given. Times in which
 * the account can't be read are also noted at the broker, as `runDay` waits until its outages are
 * over before it judges.
 */
const LATE_MS = 5_000;

const refusal = { code: 201, text: 'Order rejected - reason:The risk check has refused it.' };

/** Nobody can read the account meanwhile. */
const defineOutage = (kind: string, set: (gateway: DayIb['gateway'], isAway: boolean) => unknown) =>
  defineLongFault(({ ib }, isAway) => {
    // Runs at both ends with the same kind, so that the end can be matched to its beginning.
    ib.noteOutage(kind, isAway);
    return set(ib.gateway, isAway);
  });

export const ibHappenings = {
  'IB refuses an order': defineFault(({ ib }) => ib.gateway.refuseNext(refusal)),
  'IB refuses a new exit': defineFault(({ ib }) =>
    ib.gateway.refuseNext({ ...refusal, isExit: true }),
  ),
  'IB refuses an open exit': defineFault(({ ib }) => {
    // An open order with an `entryId` is an exit. The first one found is refused at once, unlike
    // above, where the refusal waits for a new order; without one, nothing happens.
    const exit = ib.listOrders().find(({ entryId, isOpen }) => entryId && isOpen);
    if (exit) ib.gateway.refuseNow(exit.orderRef!, refusal);
  }),
  'IB fills in parts': defineLongFault(({ ib }, isOn) =>
    ib.gateway.setLiquidity(isOn ? 5 : Infinity),
  ),
  'IB fills late': defineLongFault(({ ib }, isOn) => ib.gateway.setLiquidity(isOn ? 0 : Infinity)),
  'IB answers late': defineLongFault(({ ib }, isOn) => {
    // Whoever reads the account gives up before its last list has come.
    ib.noteOutage('late', isOn);
    ib.network.delayMs = isOn ? LATE_MS : 0;
  }),
  'IB answers twice': defineLongFault(({ ib }, isOn) => (ib.network.repeatsOrders = isOn)),
  'IB corrects a fill': defineHappening({
    details: { isListedFirst: fc.boolean() },
    run({ computer: { ib } }, { isListedFirst }) {
      // Before the first fill there is nothing to correct. The correction repeats the price that
      // the fill already had.
      const last = ib.gateway.executions.at(-1);
      if (last) ib.gateway.correctLastFill(last.price, { isListedFirst });
    },
  }),
  'IB lists have no end': defineLongFault(({ ib }, isOn) =>
    ib.gateway.omitEnds(
      ...(isOn ? (['openOrders', 'executions', 'completedOrders'] as const) : []),
    ),
  ),
  'IB never answers': defineOutage('silent', (gateway, isAway) => gateway.fallSilent(isAway)),
  'IB Gateway loses its link to IB': defineOutage('unlinked', (gateway, isAway) =>
    isAway
      ? gateway.announce(1100, 'Connectivity between IBKR and Trader Workstation has been lost.')
      : gateway.announce(1102, 'Connectivity has been restored - data maintained.'),
  ),
  'IB Gateway drops its connections': defineFault(({ ib }) => ib.network.dropAll()),
  'IB Gateway hangs': defineOutage('hanging', (gateway, isAway) => gateway.hang(isAway)),
  'IB Gateway restarts': defineFault(({ ib }) => ib.restart()),
  'person logs in to IB late': defineHappening({
    details: { seconds: fc.constantFrom(30, 300) },
    run: (scene, { seconds }) =>
      doForAWhile(
        scene,
        (isAway) => {
          // The drawn seconds replace the usual two minutes: with 30, the login follows after
          // 30,000 ms.
          scene.computer.ib.noteOutage('logged out', isAway);
          return scene.computer.ib.gateway[isAway ? 'logOut' : 'logIn']();
        },
        seconds * 1000,
      ),
  }),
  'IB ends its 5-second bars': defineFault(({ ib }) => ib.gateway.endBars()),
  'IB has no prices': defineHappening({
    details: { seconds: fc.constantFrom(60, 3600) },
    // `breakDataFarm` is passed on without its gateway, so it must not depend on how it is called.
    // It gets true now, and false after 60,000 or 3,600,000 ms.
    run: (scene, { seconds }) =>
      doForAWhile(scene, scene.computer.ib.gateway.breakDataFarm, seconds * 1000),
  }),
  'IB asks for a subscription': defineHappening({
    details: { symbol },
    run({ computer: { ib } }, details) {
      // The subscription goes before the connections do, so it is already missing when the app
      // connects again.
      ib.gateway.unsubscribeData(details.symbol);
      ib.network.dropAll();
    },
  }),
};
