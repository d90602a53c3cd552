export { claim } from './claim';
export {
  listStoredKeys,
  readStored,
  readStoredText,
  removeStored,
  storageWarning,
  subscribeOtherWindows,
  writeStored,
  writeStoredText,
} from './storage';
export { createStore, type Store } from './store';
export { createStoredValue, useStoredValue } from './stored-value';
export { useStore } from './use-store';
export { useTurn } from './use-turn';
