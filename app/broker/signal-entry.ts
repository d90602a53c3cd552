/**
 * The entries of Python strategies. A reviewed one can be sent all day, from any window, and its strategy may have
 * signalled again meanwhile.
 */
import { createLogger } from '../platform/logger';
import type { BrokerOrder } from '../shared/broker-records';
import { codedText, type CodedText } from '../shared/coded-texts';
import { AppError, errorMessage } from '../shared/errors';
import { isLeg } from '../shared/exit-cover';
import type { ManualOrderPayload } from '../shared/manual-orders';
import { readSignalId, type StrategySignal } from '../shared/python-strategy-signals';
import { createSignalFinder } from '../shared/signal-fills';
import { findShares } from '../shared/strategy-order-rules';
import { hasEndedEarly } from '../shared/submitted-orders';
import { modelPlaceOf, placeOf } from '../strategy-shares';
import { readWhole } from './open-account';
import type { BrokerAccount } from './types';

const logger = createLogger('SignalEntry');

const refuse = (reason: CodedText) => new AppError(reason, { outcome: 'notSent' });

/** Whether it has bought shares, or still may. A stop-loss that was put back stands alone, like an entry. */
const isStanding = (order: BrokerOrder) => !isLeg(order) && !hasEndedEarly(order.status);

/** Without its signals, nobody can tell what a strategy has bought. */
function listAll(readSignals: () => StrategySignal[]): StrategySignal[] {
  try {
    return readSignals();
  } catch (error) {
    logger.warn('Failed to read the signals:', errorMessage(error, 'unknown failure'));
    throw refuse(codedText('STRATEGY_SHARES_UNREADABLE'));
  }
}

/**
 * Throws if an order would buy again what its strategy has bought, or still may, or if it was meant for another
 * account. Must have the symbol's turn. What the strategy has taken over from the user is no entry.
 */
export async function assertEntersOnce(
  account: Pick<BrokerAccount, 'read'>,
  { symbol, orderRef }: Pick<ManualOrderPayload, 'symbol' | 'orderRef'>,
  readSignals: () => StrategySignal[],
): Promise<void> {
  // All other orders go out even if the signals can't be read.
  if (!readSignalId(orderRef)) return;
  const findSignal = createSignalFinder(listAll(readSignals));
  const signal = findSignal({ orderRef });
  if (signal?.kind !== 'entry') return;
  const reading = await readWhole(account);
  const { strategyId, heldIn } = signal;
  const security = signal.symbol ?? '';
  const places = [placeOf(reading, security), modelPlaceOf(strategyId, security)];
  // Until it knows which account is open, the page shows the cards of all.
  if (heldIn && !places.includes(heldIn)) throw refuse(codedText('OTHER_ACCOUNT'));
  const { trades } = reading;
  const { openOrders, completedOrders, executions, strategyShares } = trades;
  const orders = [...openOrders, ...completedOrders].filter(isStanding);
  // Alpaca doesn't list a cancelled order, even one that was partially filled.
  if ([...orders, ...executions].some((one) => one.orderRef === orderRef))
    throw refuse(codedText('SIGNAL_USED'));

  const own = findShares(strategyShares, strategyId, symbol);
  if (own?.shares) throw refuse(codedText('ENTERED_ALREADY', { quantity: own.shares, symbol }));
  const isEntry = (order: BrokerOrder) => {
    const cause = findSignal(order);
    return cause?.kind === 'entry' && cause.strategyId === strategyId;
  };
  if (openOrders.filter(isStanding).some(isEntry)) throw refuse(codedText('ENTRY_STILL_OPEN'));
}
