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

/**
 * Returns why a strategy has to wait for an account. It would mistake a held position for none, and never
 * exit it. `elsewhere` is what it holds in another account.
 */
export function findMissingAccount(
  strategy: ClientStrategyDocument,
  { accountStatus, accountName, symbol }: StrategyContext,
  { saved, elsewhere }: { saved: SavedState; elsewhere: SavedState | undefined },
  trigger: StrategyTriggerMoment | null,
): CodedText | null {
  if (accountStatus === 'loading') return codedText('ACCOUNT_LOADING');
  if (!canTrade(strategy)) return null;
  if (elsewhere && accountName) {
    const account = elsewhere.account?.brokerLabel ?? '';
    return codedText('HELD_ELSEWHERE', { symbol, account });
  }
  // At its other evaluations, it goes on with the position that it knows. It may have just entered one.
  const isBlind = accountName !== null && saved.holding === null;
  const needsAccount = trigger !== null || isBlind;
  return accountStatus === 'loaded' || !needsAccount ? null : codedText('ACCOUNT_UNREADABLE');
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
