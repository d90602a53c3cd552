import { brokerTraits } from '../../shared/broker-traits';
import { dollarRateOf } from '../../shared/dollar-rate';
import type { AccountView } from '../foundation/api';
import { isFigure } from '../foundation/format';
import { gainSinceReport } from './positions/position-figures';
import { symbolOf } from './positions/use-previous-closes';

/** Today's profit or loss; null when the broker's reply doesn't allow to compute it. */
function readDailyPnL(account: AccountView): number | null {
  const { dailyPnL, netLiquidation, priorDayNetLiquidation, positions } = account;
  const isPnL = !account.broker || brokerTraits[account.broker].hasEquityWithoutDeposits;
  if (isFigure(dailyPnL) || !isPnL) return dailyPnL;
  const ofPositions = positions.map((position) => position.dailyPnL).filter(isFigure);
  if (ofPositions.length > 0) return ofPositions.reduce((sum, result) => sum + result, 0);
  if (!isFigure(netLiquidation) || !isFigure(priorDayNetLiquidation)) return null;
  return netLiquidation - priorDayNetLiquidation;
}

type Prices = Readonly<Record<string, number>>;

/** Returns what the positions have gained since the broker's own prices, in the base currency. */
export function computeLiveGain(account: AccountView, marketPricesBySymbol: Prices): number {
  const dollarGain = account.positions.reduce(
    (sum, position) => sum + gainSinceReport(position, marketPricesBySymbol[symbolOf(position)]),
    0,
  );
  return dollarGain * (dollarRateOf(account) ?? 0);
}

/** Returns the account's totals at live prices, which are newer than the broker's report. */
export function computeAccountFigures(account: AccountView, marketPricesBySymbol: Prices) {
  const gain = computeLiveGain(account, marketPricesBySymbol);
  const add = (amount: number) => (reported: number | null) =>
    isFigure(reported) ? reported + amount : null;
  const live = add(gain);
  // Interactive Brokers reports the day's result of that second, but its positions at older prices.
  const isOfArrival = account.dailyPnLSource === 'live';
  const liveOfDay = isOfArrival ? add(gain - (account.gainAtArrival ?? gain)) : live;
  // The open result leaves out shares whose cost nobody knows.
  const valued = account.positions.filter(({ unrealizedPnL }) => unrealizedPnL !== null);
  const openGain = computeLiveGain({ ...account, positions: valued }, marketPricesBySymbol);
  return {
    netLiquidation: live(account.netLiquidation),
    dailyPnL: liveOfDay(readDailyPnL(account)),
    unrealizedPnL: add(openGain)(account.unrealizedPnL),
    dailyUnrealizedPnL: liveOfDay(account.dailyUnrealizedPnL),
  };
}
