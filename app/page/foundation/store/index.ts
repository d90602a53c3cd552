export { claim } from './claim';
export {
  followStoredKeys,
  listStoredKeys,
  readStored,
  readStoredText,
  removeStored,
  storageWarning,
  subscribeOtherWindows,
  writeStored,
  writeStoredText,
} from './storage';
export { createStore, useStore, type Store } from './store';
export { createStoredValue, useStoredValue } from './stored-value';
