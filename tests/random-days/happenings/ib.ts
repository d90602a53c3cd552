/** What goes wrong at Interactive Brokers with an order, or for a while. */
import fc from 'fast-check';
import { defineFault, defineHappening } from './happening';

const refusal = { code: 201, text: 'Order rejected - reason:The risk check has refused it.' };

export const ibHappenings = {
  'IB refuses an order': defineFault(({ computer }) => computer.ib.gateway.refuseNext(refusal)),
  'IB refuses a new exit': defineFault(({ computer }) =>
    computer.ib.gateway.refuseNext({ ...refusal, isExit: true }),
  ),
  'IB refuses an open exit': defineFault(({ computer }) => computer.ib.refuseOpenExit(refusal)),
  'IB fills in parts': defineFault(({ computer }) => computer.ib.limitFills(5)),
  'IB fills late': defineFault(({ computer }) => computer.ib.limitFills(0)),
  'IB answers late': defineFault(({ computer }) => computer.ib.answerLate()),
  'IB answers twice': defineFault(({ computer }) => computer.ib.answerTwice()),
  'IB corrects a fill': defineHappening({
    details: { isListedFirst: fc.boolean() },
    run: ({ computer }, { isListedFirst }) => computer.ib.correctFill(isListedFirst),
    isOutside: true,
  }),
  'IB lists have no end': defineFault(({ computer }) => computer.ib.omitEnds()),
  'IB never answers': defineFault(({ computer }) => computer.ib.fallSilent()),
  'IB Gateway loses its link to IB': defineFault(({ computer }) => computer.ib.loseLink()),
  'IB Gateway drops its connections': defineFault(({ computer }) => computer.ib.dropConnections()),
  'IB Gateway hangs': defineFault(({ computer }) => computer.ib.hang()),
  'IB Gateway restarts': defineFault(({ computer }) => computer.ib.restart()),
};
