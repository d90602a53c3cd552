/** What goes wrong at Interactive Brokers with an order, or for a while. */
import fc from 'fast-check';
import { defineFault, defineHappening, defineLongFault } from './happening';

const LATE_MS = 5_000;

const refusal = { code: 201, text: 'Order rejected - reason:The risk check has refused it.' };

export const ibHappenings = {
  'IB refuses an order': defineFault(({ computer }) => computer.ib.gateway.refuseNext(refusal)),
  'IB refuses a new exit': defineFault(({ computer }) =>
    computer.ib.gateway.refuseNext({ ...refusal, isExit: true }),
  ),
  'IB refuses an open exit': defineFault(({ computer }) => computer.ib.refuseOpenExit(refusal)),
  'IB fills in parts': defineLongFault(({ ib }, isOn) =>
    ib.gateway.setLiquidity(isOn ? 5 : Infinity),
  ),
  'IB fills late': defineLongFault(({ ib }, isOn) => ib.gateway.setLiquidity(isOn ? 0 : Infinity)),
  'IB answers late': defineLongFault(({ ib }, isOn) => (ib.network.delayMs = isOn ? LATE_MS : 0)),
  'IB answers twice': defineLongFault(({ ib }, isOn) => (ib.network.repeatsOrders = isOn)),
  'IB corrects a fill': defineHappening({
    details: { isListedFirst: fc.boolean() },
    run: ({ computer }, { isListedFirst }) => computer.ib.correctFill(isListedFirst),
    isOutside: true,
  }),
  'IB lists have no end': defineLongFault(({ ib }, isOn) =>
    ib.gateway.omitEnds(
      ...(isOn ? (['openOrders', 'executions', 'completedOrders'] as const) : []),
    ),
  ),
  'IB never answers': defineLongFault(({ ib }, isOn) => ib.gateway.fallSilent(isOn)),
  'IB Gateway loses its link to IB': defineLongFault(({ ib }, isOn) =>
    isOn
      ? ib.gateway.announce(1100, 'Connectivity between IBKR and Trader Workstation has been lost.')
      : ib.gateway.announce(1102, 'Connectivity has been restored - data maintained.'),
  ),
  'IB Gateway drops its connections': defineFault(({ computer }) => computer.ib.network.dropAll()),
  'IB Gateway hangs': defineLongFault(({ ib }, isOn) => ib.gateway.hang(isOn)),
  'IB Gateway restarts': defineFault(({ computer }) => computer.ib.restart()),
};
