/** Why a strategy can't run on a symbol at the moment. */
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { codedText, type CodedText } from '../../../shared/coded-texts';
import type { StrategyContext, StrategyTriggerMoment } from '../../../shared/strategy-context';
import type { EvaluationCadence } from '../../../shared/strategy-evaluations';
import { isRecord } from '../../../shared/value-readers';
import { mayOwn, type SavedState } from '../memory/saved-state';
import { isPriceCurrent, OLD_AFTER_SECONDS } from '../price-age';
import { labelAccount } from '../strategy-account';
import { followsPrices } from './keys';
import { isLate } from './schedule';

/** Edited by hand, a strategy may have null in place of a definition. */
export const canTrade = ({ definition }: ClientStrategyDocument) =>
  isRecord(definition) && definition.executionMode !== 'alert';

/**
 * Returns why a strategy has to wait for an account. It would mistake a held position for none, and never
 * exit it. Only without any broker it runs without one. `elsewhere` is what it holds in another account.
 */
export function findMissingAccount(
  strategy: ClientStrategyDocument,
  { accountStatus, accountName, symbol, strategyShares }: StrategyContext,
  { saved, elsewhere }: { saved: SavedState; elsewhere: SavedState | undefined },
  cadence: EvaluationCadence,
): CodedText | null {
  if (accountStatus === 'loading') return codedText('ACCOUNT_LOADING');
  if (!canTrade(strategy) || accountStatus === 'none') return null;
  if (elsewhere && accountName) {
    return codedText('HELD_ELSEWHERE', { symbol, account: labelAccount(elsewhere.account) });
  }
  const isUnsure = strategyShares === undefined && mayOwn(saved);
  if (strategyShares === null || isUnsure) return codedText('STRATEGY_SHARES_UNREADABLE');
  // What follows prices goes on looking after the position that it knows.
  const isEnough = accountStatus === 'loaded' || (followsPrices(cadence) && saved.holding !== null);
  return isEnough ? null : codedText('ACCOUNT_UNREADABLE');
}

/**
 * Returns why a strategy can't run without a current price, or null if it can. A live order would be
 * refused for an old one, and after a sleep, the page still has that of before.
 */
export function findMissingPrice(
  { definition }: ClientStrategyDocument,
  context: StrategyContext,
  trigger: StrategyTriggerMoment | null,
): CodedText | null {
  const needsPrice = definition?.executionMode === 'live' || (trigger && isLate(trigger));
  if (!needsPrice || isPriceCurrent(context)) return null;
  // Then, current prices look old.
  const isClockFast = (context.account.clockAheadSeconds ?? 0) > OLD_AFTER_SECONDS;
  if (isClockFast) return codedText('market-clock-fast');
  return codedText('PRICE_OUTDATED', { symbol: context.symbol });
}
