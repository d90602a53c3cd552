/** The state of one strategy during one tick, and the effects that the tick can have. */
import { InvalidInputError } from '../../shared/errors';
import type { MarketBar } from '../../shared/market-bars';
import type { StrategySignal } from '../../shared/python-strategy-signals';
import { appendActivity } from '../storage/activity-log';
import { isDeployed } from '../storage/deployments';
import { readMeta } from '../storage/registry';
import { readRuntimeState, writeRuntimeState } from '../storage/runtime-state';
import { appendSignal, type SignalDraft } from '../storage/signals';
import type { DeployedStrategy, RunnerPosition, RunnerRuntimeState } from '../types';
import {
  brokerQuantityForStrategy,
  listActiveEntrySignals,
  reconcilePosition,
} from './position-alignment';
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
  readonly state: RunnerRuntimeState;
  readonly signals: StrategySignal[] = [];
  /** Without a broker to ask, signals themselves open and close the position. */
  readonly isModelled: boolean;

  constructor(
    readonly strategy: DeployedStrategy,
    private readonly sources: TickSources,
  ) {
    this.assertStillDeployed();
    this.state = readRuntimeState(strategy.id);
    this.isModelled = !sources.getPosition;
  }

  get isFlat(): boolean {
    return this.state.position.side === 'flat';
  }

  /** Every wait of a tick goes through here: the user may delete, stop or redeploy meanwhile. */
  waitFor<Result>(work: Promise<Result>): Promise<Result> {
    return work.finally(() => this.assertStillDeployed());
  }

  log(message: string): void {
    appendActivity(this.strategy.id, message);
  }

  /** Stores the state, and starts the cadence's wait again. */
  finish(evaluatedBar?: MarketBar): void {
    if (evaluatedBar) this.state.lastBarDate = evaluatedBar.date;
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
    try {
      this.sources.onSignal?.(signal);
    } catch {
      // The signal is stored, and the page polls for it too.
    }
  }

  /** Adopts, resizes or drops the position. A broker that can't be read changes nothing. */
  async alignWithBroker(entrySignals: StrategySignal[], latest?: MarketBar): Promise<void> {
    const reported = await this.readBrokerQuantity();
    if (reported === null) return;
    const prior = this.state.position;
    const quantity = brokerQuantityForStrategy(this.strategy, this.state, reported);
    this.state.position = reconcilePosition(prior, quantity, entrySignals, latest);
    if (this.state.position.side === prior.side) return;
    const change = this.isFlat
      ? `dropped intended ${prior.side} (broker flat)`
      : `now ${describePosition(this.state.position)}`;
    this.log(`reconciled with broker — ${change}`);
  }

  async alignBeforeDeciding(latest: MarketBar): Promise<void> {
    const entrySignals = listActiveEntrySignals(this.strategy.id);
    if (!this.isFlat || entrySignals.length > 0) return this.alignWithBroker(entrySignals, latest);
    if (!this.strategy.deployment.ignoreOpenPosition) return;
    // Nothing is held or awaited, so whatever the broker holds is someone else's.
    const reported = await this.readBrokerQuantity();
    if (reported !== null) this.state.ignoredBrokerPosition = reported;
  }

  /** For skipped ticks: on long bars, an entry signal expires before the next evaluation. */
  async adoptAwaitedFill(): Promise<void> {
    const entrySignals = this.isModelled ? [] : listActiveEntrySignals(this.strategy.id);
    if (entrySignals.length === 0) return;
    const before = JSON.stringify(this.state);
    await this.alignWithBroker(entrySignals);
    if (JSON.stringify(this.state) !== before) writeRuntimeState(this.strategy.id, this.state);
  }

  private async readBrokerQuantity(): Promise<number | null> {
    const reading = this.sources.getPosition?.(this.strategy.symbol ?? '');
    return reading ? this.waitFor(reading.catch(() => null)) : null;
  }

  private assertStillDeployed(): void {
    const current = readMeta(this.strategy.id);
    const { updatedAt } = this.strategy.deployment;
    if (!isDeployed(current) || current.deployment.updatedAt !== updatedAt) {
      throw new NotDeployedError();
    }
  }
}
