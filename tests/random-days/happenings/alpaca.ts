/** What goes wrong at Alpaca with the next order or request, or for a while. */
import fc from 'fast-check';
import { defineFault, defineHappening, defineLongFault, doForAWhile } from './happening';

/**
 * Puts faults on `computer.alpaca`, even while another account is active. Some are armed for one
 * coming order or request; others switch a setting on and, through `doForAWhile`, back to normal
 * after two minutes. Part fills and late fills set the same liquidity, so whichever ends first
 * restores it to `Infinity` for both.
 */
export const alpacaHappenings = {
  'Alpaca refuses an order': defineFault(({ alpaca }) => alpaca.account.rejectNext()),
  'Alpaca refuses an exit': defineFault(({ alpaca }) => alpaca.account.rejectNextExit()),
  'Alpaca refuses a stop-loss': defineFault(({ alpaca }) => alpaca.account.rejectNextStop()),
  'Alpaca fills in parts': defineLongFault(({ alpaca }, isOn) =>
    alpaca.account.setLiquidity(isOn ? 5 : Infinity),
  ),
  'Alpaca fills late': defineLongFault(({ alpaca }, isOn) =>
    alpaca.account.setLiquidity(isOn ? 0 : Infinity),
  ),
  'Alpaca answers late': defineLongFault(({ alpaca }, isOn) => (alpaca.isLate = isOn)),
  'Alpaca loses an answer': defineFault(({ alpaca }) =>
    alpaca.account.failNext('lost answer', ({ method }) => method !== 'GET'),
  ),
  'Alpaca is away': defineHappening({
    details: { seconds: fc.constantFrom(30, 30, 900) },
    run: ({ computer }, { seconds }) => computer.alpaca.goAway(seconds * 1000),
  }),
  'Alpaca confirms late': defineHappening({
    weight: 2,
    details: { seconds: fc.constantFrom(2, 10, 60) },
    // The drawn seconds are the delay, not the length of the fault: with 10, the account is set to
    // 10,000 ms, and back to 0 after two minutes.
    run: (scene, { seconds }) =>
      doForAWhile(scene, (isOn) =>
        scene.computer.alpaca.account.delayConfirmations(isOn ? seconds * 1000 : 0),
      ),
  }),
  'Alpaca answers with an error': defineHappening({
    weight: 2,
    details: {
      request: fc.constantFrom('GET', 'POST', 'PATCH', 'DELETE'),
      // Beyond its rate limit, Alpaca carries out nothing.
      error: fc.constantFrom(
        { status: 429, isCarriedOut: false },
        { status: 503, isCarriedOut: false },
        { status: 504, isCarriedOut: true },
      ),
    },
    // The status alone doesn't tell the sender whether the request took effect: 503 goes with one
    // that wasn't carried out, 504 with one that was.
    run({ computer }, { request, error }) {
      const fault = { ...error, body: '{"message":"Try again."}' };
      computer.alpaca.account.failNext(fault, ({ method }) => method === request);
    },
  }),
};
