import { dollarRateOf } from '../../shared/dollar-rate';
import type { AccountView } from '../foundation/api';
import { isFigure } from '../foundation/format';
import { gainSinceReport } from './positions/position-figures';
import { symbolOf } from './positions/use-previous-closes';

/** Today's profit or loss; null when the broker's reply doesn't allow to compute it. */
function readDailyPnL(account: AccountView): number | null {
  const { dailyPnL, netLiquidation, priorDayNetLiquidation, positions } = account;
  // Alpaca's equity change includes deposits, which its reply doesn't list.
  if (isFigure(dailyPnL) || account.broker === 'alpaca') return dailyPnL;
  const ofPositions = positions.map((position) => position.dailyPnL).filter(isFigure);
  if (ofPositions.length > 0) return ofPositions.reduce((sum, result) => sum + result, 0);
  if (!isFigure(netLiquidation) || !isFigure(priorDayNetLiquidation)) return null;
  return netLiquidation - priorDayNetLiquidation;
}

/** Returns the account's totals at live prices, which are newer than the broker's report. */
export function computeAccountFigures(
  account: AccountView,
  marketPricesBySymbol: Readonly<Record<string, number>>,
) {
  const dollarGain = account.positions.reduce(
    (sum, position) => sum + gainSinceReport(position, marketPricesBySymbol[symbolOf(position)]),
    0,
  );
  const gain = dollarGain * (dollarRateOf(account) ?? 0);
  const live = (reported: number | null) => (isFigure(reported) ? reported + gain : null);
  const liveOfDay =
    account.dailyPnLSource === 'live' ? (reported: number | null) => reported : live;
  return {
    netLiquidation: live(account.netLiquidation),
    dailyPnL: liveOfDay(readDailyPnL(account)),
    unrealizedPnL: live(account.unrealizedPnL),
    dailyUnrealizedPnL: liveOfDay(account.dailyUnrealizedPnL),
  };
}
