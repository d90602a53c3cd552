/** After another account was chosen, strategies trade there by themselves: the user has to know which. */
import { isAutomatic } from '../../../shared/strategy-rules';
import { fetchClientStrategies } from '../../foundation/api';

/** Returns the names of the strategies that send orders without asking. */
export async function listAutomaticStrategies(): Promise<string[]> {
  const strategies = await fetchClientStrategies();
  return strategies.filter(isAutomatic).map(({ id, name }) => name || id);
}
