import type { StrategyDeploymentRequest } from '../../../app/shared/python-strategies';
import type { Computer } from '../day/computer';
import type { LabStrategyPlan } from './plan';

export const LAB_PATH = '/api/python-strategies';

export interface LabStrategy extends Pick<LabStrategyPlan, 'symbol' | 'maxBarsHeld'> {
  id: string;
  deployment: StrategyDeploymentRequest;
  /** When it was active. */
  runs: { from: number; until: number }[];
}

/** The user's Python strategies, with the times for which each was active. */
export class LabBook {
  readonly strategies: LabStrategy[] = [];

  constructor(private readonly computer: Computer) {}

  async add(
    { symbol, barSize, maxBarsHeld }: LabStrategyPlan,
    code: string,
    deployment: StrategyDeploymentRequest,
  ): Promise<void> {
    const id = `lab${this.strategies.length + 1}`;
    const { letTimePass, post } = this.computer;
    await letTimePass(post(LAB_PATH, { id, name: id, symbol, barSize, code }));
    const strategy = { id, symbol, maxBarsHeld, deployment, runs: [] };
    this.strategies.push(strategy);
    await this.switch(strategy);
  }

  /** Stops a strategy, or starts it again. */
  async switch({ id, runs, deployment }: LabStrategy): Promise<void> {
    const { letTimePass, post, now } = this.computer;
    const last = runs.at(-1);
    const isActive = last?.until === Infinity;
    if (isActive) last.until = now();
    else runs.push({ from: now(), until: Infinity });
    const action = isActive ? 'undeploy' : 'deploy';
    await letTimePass(post(`${LAB_PATH}/${id}/${action}`, deployment));
  }

  async startAll(): Promise<void> {
    for (const one of this.strategies)
      if (one.runs.at(-1)!.until < Infinity) await this.switch(one);
  }
}
