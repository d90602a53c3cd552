import type {
  PythonStrategyMeta,
  StrategyDeploymentRequest,
} from '../../../shared/python-strategies';
import { postStrategyDeploy } from '../../foundation/api';
import { pendingSignals } from '../../foundation/live';

/** Starts a strategy in the account that the user sees. */
export async function deployHere(id: string, request: StrategyDeploymentRequest) {
  const account = pendingSignals.get().openAccount ?? '';
  const deployed = await postStrategyDeploy(id, { ...request, account });
  // What the last list said of these is outdated.
  return { ...deployed, heldIn: null, problem: null };
}

/** Lets an active strategy go on here, with the same settings. */
export function moveHere({ id, deployment }: PythonStrategyMeta) {
  const { lookbackDays, isLookbackChosen, ...settings } = deployment!;
  return deployHere(id, { ...settings, ...(isLookbackChosen && { lookbackDays }) });
}
