import { findOpenShares, placeOf } from '../../strategy-shares';
import { updatePosition } from '../positions/positions';
import { isDeployed } from '../storage/deployments';
import { listPythonStrategies, readMeta } from '../storage/registry';
import { readRuntimeState, writeRuntimeState } from '../storage/runtime-state';
import { listSignals } from '../storage/signals';
import type { TickSources } from './types';

/**
 * Follows what stopped strategies have at the broker: an entry can fill after its strategy was stopped,
 * and its shares can be sold. While the broker can't be read, nothing changes.
 */
export async function followStoppedStrategies({ getAccount }: TickSources) {
  // An order may only now be on its way.
  const reviewed = new Set(listSignals({ status: 'approved' }).map(({ strategyId }) => strategyId));
  const mayHold = (id: string) => reviewed.has(id) || findOpenShares(id).length > 0;
  const stopped = listPythonStrategies().filter(
    ({ id, deployment }) => deployment?.active === false && mayHold(id),
  );
  for (const strategy of stopped) {
    const account = await getAccount().catch(() => null);
    const current = readMeta(strategy.id);
    // It may have been deleted or started meanwhile.
    if (!account || !current || isDeployed(current)) continue;
    const heldIn = placeOf(account, current.symbol ?? '');
    updatePosition(current, heldIn);
    writeRuntimeState(current.id, { ...readRuntimeState(current.id), heldIn });
  }
}
