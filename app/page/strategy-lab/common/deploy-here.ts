import type {
  PythonStrategyMeta,
  StrategyDeploymentRequest,
} from '../../../shared/python-strategies';
import { postStrategyDeploy } from '../../foundation/api';
import { pendingSignals } from '../../foundation/live';

/** Starts a strategy in the account that the user sees. */
export const deployHere = (id: string, request: StrategyDeploymentRequest) =>
  postStrategyDeploy(id, { ...request, account: pendingSignals.get().openAccount });

/** Lets an active strategy go on here, with the same settings. */
export function moveHere({ id, deployment }: PythonStrategyMeta) {
  const { lookbackDays, isLookbackChosen, ...settings } = deployment!;
  return deployHere(id, { ...settings, ...(isLookbackChosen && { lookbackDays }) });
}
