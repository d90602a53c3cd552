export { IdleDataSaverProvider } from './idle-data-saver-provider';
export { IdleDataSaverContext, type IdleState } from './idle-state';
