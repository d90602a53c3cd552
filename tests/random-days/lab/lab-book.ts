/*
 * Keeps the Python strategies that a simulated day runs on its server, with the periods in which
 * each was deployed. `add` writes a strategy's code, posts it under a new id and hands it to
 * `switch`, which starts or stops it by looking at the end of its `runs`. The same `runs` arrays
 * are later changed in place, so whoever holds a strategy sees its current periods.
 */
import type { StrategySignalListReply } from '../../../app/shared/python-strategies';
import { MAX_SIGNALS, type StrategySignal } from '../../../app/shared/python-strategy-signals';
import { etToInstant } from '../../../app/shared/market-time';
import type { Computer } from '../day/computer';
import type { DayPlan } from '../day/plan';
import { writeLabStrategy } from './plan';

type LabStrategyPlan = DayPlan['labStrategies'][number];

export const LAB_PATH = '/api/python-strategies';

export interface LabStrategy extends Pick<
  LabStrategyPlan,
  'symbol' | 'maxBarsHeld' | 'deployment'
> {
  id: string;
  /** When it was active. */
  runs: { from: number; until: number }[];
}

/** The user's Python strategies, with the times for which each was active. */
export class LabBook {
  readonly strategies: LabStrategy[] = [];

  constructor(private readonly computer: Computer) {}

  async add(plan: LabStrategyPlan): Promise<void> {
    const { symbol, barSize, maxBarsHeld, deployment } = plan;
    const { date } = this.computer.plan.opening;
    const code = writeLabStrategy(plan, etToInstant(date, deployment.sessionStart)!);
    const id = `lab${this.strategies.length + 1}`;
    await this.computer.ask(LAB_PATH, { id, name: id, symbol, barSize, code });
    const strategy = { id, symbol, maxBarsHeld, deployment, runs: [] };
    this.strategies.push(strategy);
    // `runs` is still empty here, so this first switch finds no last run and deploys.
    await this.switch(strategy);
  }

  /** Oldest first. */
  async listSignals(): Promise<StrategySignal[]> {
    const url = `${LAB_PATH}/signals?limit=${MAX_SIGNALS}`;
    return (await this.computer.ask<StrategySignalListReply>(url)).signals.toReversed();
  }

  /** Stops a strategy, or starts it again. */
  async switch({ id, runs, deployment }: LabStrategy): Promise<void> {
    const { ask, clock } = this.computer;
    const last = runs.at(-1);
    // An open run ends at Infinity. Deployed at 1000 and switched at 5000, a strategy's run goes
    // from {1000, Infinity} to {1000, 5000}.
    const isActive = last?.until === Infinity;
    if (isActive) last.until = clock.now;
    else runs.push({ from: clock.now, until: Infinity });
    const action = isActive ? 'undeploy' : 'deploy';
    await ask(`${LAB_PATH}/${id}/${action}`, deployment);
  }
}
