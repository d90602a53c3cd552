/** Why a strategy can't run on a symbol at the moment. */
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { codedText, type CodedText } from '../../../shared/coded-texts';
import type { StrategyContext } from '../../../shared/strategy-context';
import { isRecord } from '../../../shared/value-readers';
import type { SavedState } from '../memory/saved-state';
import { positionOf } from '../orders/position';
import { isPriceCurrent } from '../price-age';

/** Edited by hand, a strategy may have null in place of a definition. */
export const canTrade = ({ definition }: ClientStrategyDocument) =>
  isRecord(definition) && definition.executionMode !== 'alert';

export interface AccountGap {
  kind: 'account' | 'otherAccount';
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
  { accountStatus, symbol }: StrategyContext,
  elsewhere: SavedState | undefined,
): AccountGap | null {
  const kind = 'account';
  if (accountStatus === 'loading') {
    return { kind, reason: codedText('ACCOUNT_LOADING'), isOnlyAtTriggers: false };
  }
  if (!canTrade(strategy)) return null;
  if (elsewhere) {
    const account = elsewhere.account?.brokerLabel ?? '';
    const reason = codedText('HELD_ELSEWHERE', { symbol, account });
    return { kind: 'otherAccount', reason, isOnlyAtTriggers: false };
  }
  if (accountStatus === 'loaded') return null;
  return { kind, reason: codedText('ACCOUNT_UNREADABLE'), isOnlyAtTriggers: true };
}

/**
 * Returns why a live strategy can't exit its position at a trigger, or null if it can: its order would
 * be refused for an old price, and the trigger would be over.
 */
export function findMissingPrice(
  { definition }: ClientStrategyDocument,
  context: StrategyContext,
  isTriggered: boolean,
): CodedText | null {
  const couldExit = definition?.executionMode === 'live' && positionOf(context) !== 0;
  if (!isTriggered || !couldExit || isPriceCurrent(context)) return null;
  return codedText('PRICE_OUTDATED', { symbol: context.symbol });
}
