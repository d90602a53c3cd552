import {
  listStoredKeys,
  readStoredText,
  removeStored,
  writeStoredText,
} from '../../foundation/store';
import { createStateMemory, type StateMemory } from './state-memory';

/**
 * Opens the memory in the browser's storage. Strategies and alerts have one each, because each drops
 * the states of those that it doesn't know.
 */
export function openStateMemory(kind: 'client_strategy' | 'copilot_alert'): StateMemory {
  const prefix = `${kind}_state_v1:`;
  return createStateMemory({
    list: () => listStoredKeys(prefix).map((key) => key.slice(prefix.length)),
    read: (stateKey) => readStoredText(prefix + stateKey),
    write: (stateKey, text) => writeStoredText(prefix + stateKey, text),
    remove: (stateKey) => removeStored(prefix + stateKey),
  });
}
