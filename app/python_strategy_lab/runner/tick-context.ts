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
import { alignPosition } from './position-alignment';
import type { BrokerAccount, TickSources } from './types';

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
    this.isModelled = !sources.getAccount;
  }

  get isFlat(): boolean {
    return this.state.position.side === 'flat';
  }

  /** Whether nobody else closes the position at its stop or target. */
  get watchesLevels(): boolean {
    return this.isModelled && !this.isFlat && !this.state.position.entry_signal_id;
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
      deployment: deployment.updatedAt,
      ...draft,
    });
    this.signals.push(signal);
    try {
      this.sources.onSignal?.(signal);
    } catch {
      // The signal is stored, and the page polls for it too.
    }
  }

  /** Returns null for a modelled position, and when the broker can't be read. */
  async readAccount(): Promise<BrokerAccount | null> {
    const reading = this.sources.getAccount?.();
    return reading ? this.waitFor(reading.catch(() => null)) : null;
  }

  /**
   * Brings the position in line with the broker, and stores it. A broker that can't be read changes
   * nothing.
   */
  async alignWithBroker(options: Parameters<typeof alignPosition>[3] = {}): Promise<void> {
    const account = await this.readAccount();
    if (!account) return;
    const { strategy, state } = this;
    const before = JSON.stringify(state);
    const prior = state.position;
    alignPosition(strategy, state, account, options);
    if (JSON.stringify(state) !== before) writeRuntimeState(strategy.id, state);
    if (state.position.side === prior.side) return;
    const change = this.isFlat
      ? `dropped intended ${prior.side} (broker flat)`
      : `now ${describePosition(state.position)}`;
    this.log(`reconciled with broker — ${change}`);
  }

  private assertStillDeployed(): void {
    const current = readMeta(this.strategy.id);
    const { updatedAt } = this.strategy.deployment;
    if (!isDeployed(current) || current.deployment.updatedAt !== updatedAt) {
      throw new NotDeployedError();
    }
  }
}
