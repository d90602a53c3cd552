/** Turns a decision into at most one signal, and always into a line of the activity log. */
import type { MarketBar } from '../../shared/market-bars';
import { MAX_SIGNALS } from '../../shared/python-strategy-signals';
import { readText } from '../../shared/value-readers';
import { flatPosition } from '../storage/runtime-state';
import { recordClosedTrade } from '../storage/scoreboard';
import { listSignals } from '../storage/signals';
import { round } from '../numbers';
import { etHhmm } from './clock';
import {
  decisionActivityDetail,
  quantityFor,
  resolveDecisionSignalBar,
  withDecisionLevels,
} from './decision';
import { hasOpenEntry, listActiveEntrySignals } from './position-alignment';
import { describePosition, type TickContext } from './tick-context';
import type { BracketExit, StrategyDecision } from './types';

const exitSideOf = ({ state }: TickContext) => (state.position.side === 'long' ? 'sell' : 'buy');

const describeExit = (tick: TickContext) =>
  `exit signal ${exitSideOf(tick).toUpperCase()} ${tick.state.position.quantity}`;

/** A broker's position stays until the broker reports it closed. */
function signalExit(tick: TickContext, barDate: string, price: number, reason: string): void {
  const { position, countedFills, ignoredBrokerPosition, heldIn } = tick.state;
  const { side, quantity, entry_price: entryPrice, entry_date: entryDate } = position;
  tick.emit({
    kind: 'exit',
    action: 'exit',
    side: exitSideOf(tick),
    price,
    quantity,
    barDate,
    reason,
    entrySignalId: position.entry_signal_id ?? null,
    countedFills,
    ignoredShares: ignoredBrokerPosition,
    heldIn,
  });
  if (!tick.isModelled) return;
  const trade = {
    side,
    entryPrice,
    exitPrice: price,
    quantity,
    reason,
    entryDate,
    exitDate: barDate,
  };
  recordClosedTrade(tick.strategy.id, trade);
  tick.state.position = flatPosition();
}

/** Closes a modelled position at its stop or target, and returns which it was. */
export function takeBracketExit(tick: TickContext, exit: BracketExit): string {
  const { price, reason, barDate } = exit;
  tick.log(`bracket ${reason} @ ${price.toFixed(2)} — ${describeExit(tick)}`);
  signalExit(tick, barDate, round(price, 4), reason);
  return reason;
}

/** Returns whether it logged a line. */
async function signalEntry(
  tick: TickContext,
  action: 'enter_long' | 'enter_short',
  decision: StrategyDecision,
  bars: MarketBar[],
): Promise<boolean> {
  const { id, params } = tick.strategy;
  const latest = bars.at(-1)!;
  if (action === 'enter_short' && params['allow_short'] === false) return false;
  if (listActiveEntrySignals(id).length > 0) return false;
  await tick.alignWithBroker({ latest, isEntering: true });

  const { date, price, isNamed } = resolveDecisionSignalBar(decision, bars);
  const detail = decisionActivityDetail(decision);
  const account = await tick.readAccount();
  if (tick.isFlat && account && hasOpenEntry(id, account.trades)) {
    tick.log(`hold · flat · an earlier entry order is still open${detail}`);
    return true;
  }
  const isDuplicate =
    isNamed &&
    listSignals({ strategyId: id, limit: MAX_SIGNALS }).some(
      (signal) => signal.action === action && signal.barDate === date,
    );
  if (isDuplicate) {
    tick.log(`hold · flat · entry already emitted for signal bar ${etHhmm(date)}${detail}`);
    return true;
  }
  const quantity = tick.isFlat ? quantityFor(params, price) : 0;
  if (quantity === 0) return false;

  const side = action === 'enter_long' ? 'long' : 'short';
  const position = withDecisionLevels(
    { ...flatPosition(), side, quantity, entry_price: price, entry_date: date },
    decision,
  );
  const { stop_loss: stopLoss, take_profit: takeProfit } = position;
  const reason = readText(decision['reason']);
  tick.emit({
    kind: 'entry',
    action,
    price,
    quantity,
    stopLoss,
    takeProfit,
    barDate: date,
    reason,
  });
  const parts = [
    `${action} @ ${price} — signal ${side === 'long' ? 'BUY' : 'SELL'} ${quantity}`,
    date !== latest.date && `bar ${etHhmm(date)}`,
    stopLoss !== null && `stop ${stopLoss}`,
    takeProfit !== null && `target ${takeProfit}`,
  ];
  tick.log(parts.filter(Boolean).join(', ') + detail);
  if (tick.isModelled) tick.state.position = position;
  return true;
}

/** Returns the decision's action in lower case. */
export async function actOnDecision(
  tick: TickContext,
  decision: StrategyDecision,
  bars: MarketBar[],
): Promise<string> {
  const latest = bars.at(-1)!;
  const action = readText(decision['action']).toLowerCase() || 'hold';
  const detail = decisionActivityDetail(decision);
  if (tick.isFlat) {
    const isEntry = action === 'enter_long' || action === 'enter_short';
    if (isEntry && (await signalEntry(tick, action, decision, bars))) return action;
  } else if (action === 'exit') {
    tick.log(`strategy exit @ ${latest.close} — ${describeExit(tick)}${detail}`);
    signalExit(tick, latest.date, latest.close, readText(decision['reason']) || 'strategy_exit');
    return action;
  } else {
    tick.state.position = withDecisionLevels(tick.state.position, decision);
  }
  tick.log(`hold · ${describePosition(tick.state.position)} · bar ${etHhmm(latest.date)}${detail}`);
  return action;
}
