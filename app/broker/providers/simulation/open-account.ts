/*
 * Builds the account object through which the rest of the broker code uses one epoch of the
 * simulation. Reads go to `keeper.read` and changes to `keeper.change`, and both pass an epoch
 * check first, so an account object held across a reset fails instead of touching its successor.
 * The order functions edit the state they are handed, and their results are converted to the
 * shared broker format on the way out.
 */
import type { BrokerMeta } from '../../../shared/broker-records';
import { codedText } from '../../../shared/coded-texts';
import { AppError, errorText } from '../../../shared/errors';
import type { BrokerAccount, SimulationBrokerConfig } from '../../types';
import { createBrokerAccount, toSubmittedOrder } from '../broker-account';
import type { AccountKeeper, Use } from './account-keeper';
import { takeSnapshot } from './account-snapshot';
import { submitOrder } from './new-orders';
import { cancelOrder, modifyOrder } from './order-changes';
import { listDailyTrades, toBrokerOrder } from './order-records';
import { dateOf } from './state';

/** Opens the account of one epoch. Each reset begins another one, whose order ids may be the same. */
export function openSimulationAccount(
  keeper: AccountKeeper,
  settings: SimulationBrokerConfig,
  meta: BrokerMeta & { epochId: string },
): BrokerAccount {
  const { epochId } = meta;
  // Checks the epoch inside the keeper's callback, against the state about to be used, because a
  // reset can come between opening the account and using it.
  const inEpoch =
    <Result>(use: Use<Result>): Use<Result> =>
    (state, context) => {
      if (state.epochId === epochId) return use(state, context);
      throw new AppError(codedText('OTHER_ACCOUNT'), { outcome: 'notSent' });
    };
  const read = <Result>(use: Use<Result | Promise<Result>>) => keeper.read(settings, inEpoch(use));
  /** An order that can't be saved hasn't happened. */
  const change = <Result>(use: Use<Result>) =>
    keeper.change(settings, inEpoch(use)).catch((error: unknown) => {
      // A status below 500, such as the 400 of invalid input, reaches the caller unchanged. Other
      // errors are wrapped, with the original as the cause.
      if (error instanceof AppError && error.httpStatus < 500) throw error;
      const reason = errorText(error, "The simulation can't be saved.");
      throw new AppError(reason, { outcome: 'notSent', cause: error });
    });

  return createBrokerAccount(meta, {
    accountKey: epochId,

    read: () =>
      read((state, context) => ({
        account: takeSnapshot(state, context),
        trades: listDailyTrades(state, dateOf(context.time)),
      })),

    listFills: (since) =>
      read(async (state) => {
        const fills = await keeper.listFills(state, since);
        // `since` is in epoch milliseconds. A fill at exactly that time is kept, and one with an
        // unreadable time is dropped, since NaN fails the comparison.
        return fills.filter(({ execTime }) => Date.parse(execTime) >= since);
      }),

    submitOrder: (payload) =>
      change((state, context) => {
        // One payload can create several orders. The symbol comes from the first, so `submitOrder`
        // must return at least one.
        const orders = submitOrder(state, payload, context).map(toBrokerOrder);
        return { orders: orders.map(toSubmittedOrder), symbol: orders[0]!.symbol };
      }),

    // Ids are compared as strings with `===`, so a numeric id has to be converted.
    cancelOrder: (orderId) =>
      change((state, { time }) => cancelOrder(state, String(orderId), time)),

    // Returns the modified order alone, even when its exits have changed with it.
    modifyOrder: (orderId, terms) =>
      change((state, context) => [
        toBrokerOrder(modifyOrder(state, String(orderId), terms, context)),
      ]),
  });
}
