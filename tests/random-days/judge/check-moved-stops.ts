import type { PlacedOrder } from '../brokers/broker';
import { sidesOf } from '../strategies';
import type { Check, Evidence } from '.';
import { isTold, MAX_EDIT_NEWS_MS } from './check-duties';
import { couldWork, countOwn } from './moments';
import { isNear, ownPriceOf } from './prices';
import { isByHand } from './references';

/** A strategy may wait a minute after its last order. */
const MAX_WAY_MS = 80_000;

/** A strategy that moves its stop-loss has it where it asked for it, or a window says why not. */
export const checkMovedStops: Check = (evidence) => {
  const { looks, runs } = evidence.computer;
  const asks = runs.filter(({ ask }) => ask?.action === 'protect');
  return asks.flatMap((run) => {
    const { strategyId: id, symbol, at } = run;
    const soon = looks.find((look) => look.at >= at + MAX_WAY_MS);
    // It may still be waiting when the day ends.
    if (!soon) return [];
    const look = couldWork(evidence, at, soon.at) ? soon : looks.at(-1)!;
    // It has asked for another price since, or entered again.
    const isOver = evidence.computer.runs.some(
      ({ ask, ...next }) =>
        (ask?.action === 'protect' || ask?.action === 'enter') &&
        next.strategyId === id &&
        next.symbol === symbol &&
        next.at > at &&
        next.at < look.at,
    );
    if (isOver || hasMeddled(evidence, id, symbol, at, look.at)) return [];
    const held = Math.floor(countOwn(evidence, { strategyId: id, symbol, at: look.at }));
    // One that the broker has refused since is reported as missing.
    const covered = [...look.orders, ...evidence.orders.filter(({ isRefused }) => isRefused)]
      .filter((order) => order.symbol === symbol)
      .filter(({ side }) => side === sidesOf[evidence.plan.direction][1])
      // The person may be selling them, at the next open or at a limit. For that, Alpaca reserves them.
      .filter(
        (order) =>
          ownPriceOf(order) === null ||
          isNear(order.stopPrice, run.ask!.order.stopPrice!) ||
          (evidence.plan.account === 'alpaca' && isPlainSale(order)),
      )
      .reduce((sum, { quantity, filled }) => sum + quantity - filled, 0);
    // Whoever has rejected a move isn't asked about the next one.
    const duty = { id, symbol, action: 'protect', since: at, look, isRepeated: true } as const;
    return covered >= held || isTold(evidence, duty)
      ? []
      : [
          `${id} wanted a stop-loss for ${held} ${symbol} at ${run.ask!.order.stopPrice}: ${covered} have it.`,
        ];
  });
};

/** Whether a person has sent it, and not as an exit of a bracket or as a stop-loss. */
const isPlainSale = ({ orderRef, stopPrice, entryId }: PlacedOrder) =>
  isByHand(orderRef) && stopPrice === null && entryId === null;

/** Whether the window may have run another version, or anybody has changed the symbol's orders, as a split does. */
function hasMeddled(
  { computer, market }: Evidence,
  id: string,
  symbol: string,
  from: number,
  to: number,
) {
  const { edits, cancels } = computer.person;
  return (
    computer.strategies.list(id, from - MAX_EDIT_NEWS_MS, to).length > 1 ||
    [...edits, ...cancels, ...market.splits].some(
      (one) => one.symbol === symbol && one.at > from && one.at < to,
    )
  );
}
