import { codedText, type CodedText } from '../../../shared/coded-texts';
import { findPassedStopLoss } from '../../../shared/passed-stop-loss';
import type { StrategyOrderIntent } from '../../../shared/strategy-executions';
import { moneyText } from '../safety/checks';

/** Returns why an entry can't be sent at the present price, or null. */
export function describePassedStop(
  order: StrategyOrderIntent,
  marketPrice: number | null,
): CodedText | null {
  const stop = marketPrice && order.intent !== 'exit' && findPassedStopLoss(order, marketPrice);
  if (!stop) return null;
  const { symbol } = order;
  return codedText('STOP_LOSS_PASSED', {
    symbol,
    price: moneyText(marketPrice),
    stop: moneyText(stop),
  });
}
