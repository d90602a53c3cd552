import { codedText, type CodedText } from '../../../shared/coded-texts';
import { isStopLossPassed } from '../../../shared/passed-stops';
import type { StrategyOrderIntent } from '../../../shared/strategy-executions';
import { moneyText } from '../money-text';

/** Returns why an entry can't be sent at the present price, or null. */
export function describePassedStop(
  order: StrategyOrderIntent,
  marketPrice: number | null,
): CodedText | null {
  const { symbol, side, intent, enableStopLoss, stopLoss, lockCapturedPrice } = order;
  const stop = enableStopLoss && stopLoss?.triggerPrice;
  if (!marketPrice || !stop || intent === 'exit') return null;
  const terms = lockCapturedPrice
    ? { side, orderType: 'limit' as const, limitPrice: order.capturedPrice }
    : order;
  if (!isStopLossPassed(terms, stop, marketPrice)) return null;
  const [price, trigger] = [marketPrice, stop].map((amount) => moneyText(amount));
  return codedText('STOP_LOSS_PASSED', { symbol, price: price!, stop: trigger! });
}
