/** POST `/api/position-exits`: closes a position, or a part of it, in one operation of the server. */
import { textOfReply, type ApiErrorReply, type FailedOutcome } from './api';
import type { AccountName, BrokerOrder } from './broker-records';
import { codedText, type CodedText } from './coded-texts';
import type { ManualOrderReply, ManualOrderRequest } from './manual-orders';
import type { StrategyExecutionRecord } from './strategy-executions';

/** The terms are those of a manual order without exits of its own. */
export interface PositionExitRequest extends Omit<
  ManualOrderRequest,
  'quantity' | 'broker' | 'enableTakeProfit' | 'takeProfit' | 'enableStopLoss' | 'stopLoss'
> {
  /** Null closes everything that is left. The server never sends more than that. */
  quantity: number | null;
  /** Nothing is sent while another account is active. */
  account: AccountName;
  /** For a client strategy: written to the execution log just before the server acts. */
  execution?: StrategyExecutionRecord;
}

/**
 * The stop-loss of the shares that are still held. `missing` means that an exit has cancelled it and
 * that nothing protects them, unless the exit still fills: the server looks again half a minute later.
 */
export type StopLossState = 'kept' | 'restored' | 'missing';

export interface ExitEffects {
  /** The exits that this one replaced, as they were. Not those that it only reduced. */
  cancelledOrders: BrokerOrder[];
  stopLoss: StopLossState;
  /** Whether `execution` has been written to the log. */
  wasAnnounced: boolean;
}

export interface SentExit extends ExitEffects {
  success: true;
  outcome: 'sent';
  order: ManualOrderReply;
}

export interface FailedExit extends ExitEffects, Omit<ApiErrorReply, 'details'> {
  outcome: FailedOutcome;
}

export type PositionExitReply = SentExit | FailedExit;

/**
 * Returns what a failed exit has changed for the shares that are still held. A cancelled take-profit
 * isn't put back, since it wouldn't end with the new stop-loss.
 */
function describeLostExits({ stopLoss, cancelledOrders }: FailedExit): CodedText[] {
  const texts: CodedText[] = [];
  if (stopLoss === 'restored') texts.push(codedText('STOP_LOSS_RESTORED'));
  if (stopLoss === 'missing') texts.push(codedText('STOP_LOSS_MISSING'));
  const hasLostTarget = cancelledOrders.some(({ role }) => role === 'take-profit');
  if (hasLostTarget) texts.push(codedText('TAKE_PROFIT_CANCELLED'));
  const isExplained = texts.length > 0 || cancelledOrders.length === 0;
  return isExplained ? texts : [codedText('EXITS_CANCELLED')];
}

/** Returns why an exit has failed, and what became of the others. Its `outcome` tells whether it was sent. */
export const describeFailedExit = (exit: FailedExit): CodedText[] => [
  textOfReply(exit),
  ...describeLostExits(exit),
];
