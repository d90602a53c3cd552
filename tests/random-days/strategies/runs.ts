/** What strategies have seen in each run, and what they asked for: their own code reports it. */
import type { MarketBar } from '../../../app/shared/market-bars';
import type { StrategyContext } from '../../../app/shared/strategy-context';
import { otherThan } from '../day/symbols';

/** What a strategy asks for. Its exit without a quantity closes all. */
interface Ask {
  action: 'enter' | 'close' | 'protect' | 'wait no longer for';
  order: {
    quantity?: number;
    /** Of an exit: where its shares are to have their stop-loss. */
    stopPrice?: number;
    positionCash?: number;
    limitPrice?: number;
    stopLoss?: { percent: number };
    takeProfit?: { percent: number };
  };
}

/** What only the strategy's own code can tell. */
interface Memory {
  strategyId: string;
  code: string;
  /** What it had noted before, as JSON. */
  state: string;
  stateAfter: string;
}

export interface StrategyRun extends Memory {
  symbol: string;
  at: number;
  price: number;
  /** Those of the last days that it has read. */
  closes: readonly number[];
  /** Of the share that it doesn't trade; null before one has come. */
  otherPrice: number | null;
  /** Less than 0 for a short position. */
  held: number;
  /** The account's; null while it isn't known. */
  account: string | null;
  /** Whether it knew what that holds. */
  knowsAccount: boolean;
  ask: Ask | null;
}

interface Asked {
  matched?: boolean;
  type?: string;
  signal?: string;
  payload?: { orderPayload?: Ask['order'] };
  actions?: Asked[];
}

function readAsk(asked: Asked | undefined): Ask | null {
  if (!asked) return null;
  const { type, signal, payload } = asked.actions?.[0] ?? asked;
  const order = payload?.orderPayload ?? {};
  if (type === 'cancel_order') return { action: 'wait no longer for', order };
  const isExit = type === 'close_position' || signal === 'exit';
  if (order.stopPrice && isExit) return { action: 'protect', order };
  return { action: isExit ? 'close' : 'enter', order };
}

/** Lets strategies report to the list. A process plays one day at a time. */
export function recordRuns(runs: StrategyRun[]): void {
  const reportRun = (memory: Memory, context: StrategyContext, asked?: Asked) => {
    const { symbol, price, previousClose, position, schedule } = context;
    const isEarlier = ({ date }: MarketBar) => date < schedule.dateEt;
    const days = (context.barSeries['1 day'] ?? []).filter(isEarlier);
    runs.push({
      ...memory,
      symbol,
      at: Date.parse(context.runtime.generatedAt),
      price: price!,
      closes: [previousClose, ...days.slice(-5).map(({ close }) => close)].filter(
        (close) => close !== null,
      ),
      otherPrice: context.symbols[otherThan(symbol)]?.price ?? null,
      account: context.accountName?.accountKey ?? null,
      knowsAccount: context.accountStatus === 'loaded',
      held: position?.position ?? 0,
      ask: readAsk(asked),
    });
  };
  Object.assign(globalThis, { reportRun });
}

/** The same strategy, whose code reports each of its runs. */
export const reportRuns = (id: string, code: string) => `${code}
const { evaluate } = module.exports;
module.exports.evaluate = (context, sdk) => {
  const state = JSON.stringify(sdk.state.all());
  const asked = evaluate(context, sdk);
  const stateAfter = JSON.stringify(sdk.state.all());
  reportRun({ strategyId: '${id}', code: String(evaluate), state, stateAfter }, context, asked);
  return asked;
};`;
