/** Removes bad prints from the early premarket. */
export { isEarlyPremarketBar } from './bar-spikes';
export { repairBarSpikes } from './repair-spikes';
