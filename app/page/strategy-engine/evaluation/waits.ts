/** Why a strategy can't run on a symbol at the moment. */
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { codedText, type CodedText } from '../../../shared/coded-texts';
import type { StrategyContext, StrategyTriggerMoment } from '../../../shared/strategy-context';
import { isRecord } from '../../../shared/value-readers';
import type { SavedState } from '../memory/saved-state';
import { positionOf } from '../orders/position';
import { isPriceCurrent } from '../price-age';
import { isLate } from './schedule';

/** Edited by hand, a strategy may have null in place of a definition. */
export const canTrade = ({ definition }: ClientStrategyDocument) =>
  isRecord(definition) && definition.executionMode !== 'alert';

export interface AccountGap {
  reason: CodedText;
  /**
   * At its other evaluations, the strategy goes on with the positions that it knows. Without any, it
   * only alerts, with a state of its own.
   */
  isOnlyAtTriggers: boolean;
}

/**
 * Returns why a strategy can't trade the active account. It would mistake a held position for none,
 * and never exit it. `elsewhere` is what it holds in another account.
 */
export function findAccountGap(
  strategy: ClientStrategyDocument,
  { accountStatus, accountName, symbol }: StrategyContext,
  elsewhere: SavedState | undefined,
): AccountGap | null {
  if (accountStatus === 'loading') {
    return { reason: codedText('ACCOUNT_LOADING'), isOnlyAtTriggers: false };
  }
  if (!canTrade(strategy)) return null;
  if (elsewhere && accountName) {
    const account = elsewhere.account?.brokerLabel ?? '';
    const reason = codedText('HELD_ELSEWHERE', { symbol, account });
    return { reason, isOnlyAtTriggers: false };
  }
  if (accountStatus === 'loaded') return null;
  return { reason: codedText('ACCOUNT_UNREADABLE'), isOnlyAtTriggers: true };
}

/**
 * Returns why a strategy can't run at a set time without a current price, or null if it can. A live exit
 * would be refused for an old one, and after a sleep, the page still has that of before.
 */
export function findMissingPrice(
  { definition }: ClientStrategyDocument,
  context: StrategyContext,
  trigger: StrategyTriggerMoment | null,
): CodedText | null {
  const couldExit = definition?.executionMode === 'live' && positionOf(context) !== 0;
  if (!trigger || !(couldExit || isLate(trigger)) || isPriceCurrent(context)) return null;
  return codedText('PRICE_OUTDATED', { symbol: context.symbol });
}
