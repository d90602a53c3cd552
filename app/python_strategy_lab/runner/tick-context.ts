/** The state of one strategy during one tick, and the effects that the tick can have. */
import { InvalidInputError } from '../../shared/errors';
import type { BrokerExecution } from '../../shared/broker-records';
import { barSizeToSeconds } from '../../shared/bar-sizes';
import type { MarketBar } from '../../shared/market-bars';
import type { StrategySignal } from '../../shared/python-strategy-signals';
import type { AccountReading, StrategyFeedRequest } from '../../shared/python-strategy-feeds';
import {
  changePosition,
  findMissedDay,
  followBroker,
  readHolding,
  type Holding,
} from '../positions/positions';
import { appendActivity } from '../storage/activity-log';
import { isDeployed } from '../storage/deployments';
import { readMeta } from '../storage/registry';
import { readRuntimeState, writeRuntimeState } from '../storage/runtime-state';
import { appendSignal, type SignalDraft } from '../storage/signals';
import type { DeployedStrategy, RunnerPosition, RunnerRuntimeState } from '../types';
import { feedRequestOf } from './feed-request';
import { modelAccount } from './model-account';
import type { TickSources } from './types';

export class NotDeployedError extends InvalidInputError {
  override name = 'NotDeployedError';

  constructor() {
    super('Strategy is not deployed.');
  }
}

export const describePosition = ({ side, quantity }: RunnerPosition) =>
  side === 'flat' ? side : `${side} ${quantity}`;

export class TickContext {
  /** The bars that it reads. */
  readonly request: StrategyFeedRequest;
  readonly barSeconds: number;
  readonly state: RunnerRuntimeState;
  readonly signals: StrategySignal[] = [];
  /** Without a broker to ask, signals count as filled. */
  readonly isModelled: boolean;
  holding: Holding;

  constructor(
    readonly strategy: DeployedStrategy,
    private readonly sources: TickSources,
  ) {
    this.assertStillDeployed();
    this.request = feedRequestOf(strategy);
    this.barSeconds = barSizeToSeconds(this.request.barSize) ?? 60;
    this.state = readRuntimeState(strategy.id);
    this.isModelled = !sources.getAccount;
    this.holding = readHolding(strategy.id, this.state.heldIn);
  }

  get position(): RunnerPosition {
    return this.holding.position;
  }

  get isFlat(): boolean {
    return this.position.side === 'flat';
  }

  /** Every wait of a tick goes through here: the user may delete, stop or redeploy meanwhile. */
  waitFor<Result>(work: Promise<Result>): Promise<Result> {
    return work.finally(() => this.assertStillDeployed());
  }

  log(message: string): void {
    appendActivity(this.strategy.id, message);
  }

  /** Logs a problem and keeps it for the strategy's card. The evaluation stays due. */
  reportProblem(problem: string, line: string): void {
    this.log(line);
    this.state.problem = problem;
    writeRuntimeState(this.strategy.id, this.state);
  }

  /** Stores the state, and starts the cadence's wait again. */
  finish(evaluatedBar?: MarketBar, problem: string | null = null): void {
    if (evaluatedBar) {
      this.state.lastBarDate = evaluatedBar.date;
      this.state.problem = problem;
    }
    this.state.lastTickAt = new Date().toISOString();
    writeRuntimeState(this.strategy.id, this.state);
  }

  emit(draft: SignalDraft): void {
    const { id, name, symbol, barSize, deployment } = this.strategy;
    const signal = appendSignal({
      strategyId: id,
      strategyName: name,
      symbol,
      barSize: deployment.barSize || barSize,
      ...draft,
    });
    this.signals.push(signal);
    if (this.isModelled) this.follow(modelAccount(signal, this.position));
    try {
      this.sources.onSignal?.(signal);
    } catch {
      // The signal is stored, and the page polls for it too.
    }
  }

  /** Reads the position from the broker. Returns false if it can't be read, which changes nothing. */
  async followBroker(): Promise<boolean> {
    if (!this.sources.getAccount) return true;
    const account = await this.waitFor(this.sources.getAccount().catch(() => null));
    if (!account) return false;
    const missedDay = findMissedDay(this.strategy.symbol ?? '', account);
    const listing = missedDay === null ? undefined : this.sources.getFills?.(missedDay);
    const earlier = listing && (await this.waitFor(listing.catch(() => undefined)));
    const before = this.position;
    this.follow(account, earlier);
    if (this.position.side === before.side) return true;
    const change = this.isFlat
      ? `dropped intended ${before.side} (broker flat)`
      : `now ${describePosition(this.position)}`;
    this.log(`reconciled with broker — ${change}`);
    return true;
  }

  private follow(account: AccountReading, earlier?: BrokerExecution[]): void {
    const { id } = this.strategy;
    const place = followBroker(this.strategy, account, earlier);
    if (this.state.heldIn !== place) {
      this.state.heldIn = place;
      writeRuntimeState(id, this.state);
    }
    this.holding = readHolding(id, place);
  }

  /** Counts the bars for which the position has been held, however few of them are still loaded. */
  countBars(bars: MarketBar[]): void {
    if (this.isFlat) return;
    const { entry_date: entryDate, bars_held: held, bars_counted_until: counted } = this.position;
    const latest = bars.at(-1)!.date;
    const since = counted ?? entryDate ?? latest;
    this.changePosition({
      entry_date: entryDate ?? latest,
      bars_held: held + bars.filter(({ date }) => date > since).length,
      bars_counted_until: latest > since ? latest : since,
    });
  }

  /** Stores what the strategy has decided about its position. */
  changePosition(changes: Partial<RunnerPosition>): void {
    const { id } = this.strategy;
    if (this.state.heldIn !== null) changePosition(id, this.state.heldIn, changes);
    this.holding = readHolding(id, this.state.heldIn);
  }

  private assertStillDeployed(): void {
    const current = readMeta(this.strategy.id);
    const { updatedAt } = this.strategy.deployment;
    if (!isDeployed(current) || current.deployment.updatedAt !== updatedAt) {
      throw new NotDeployedError();
    }
  }
}
