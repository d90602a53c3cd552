/** Whose shares an account holds: each strategy's and the user's. */
export { sumFills, toWholeShares, type Balance, type ClosedTrade, type OrderFill } from './balance';
export { createBook } from './book';
export { listTrades, openLedger, type Ledger, type RunnerPosition } from './ledger';
export {
  findOpenShares,
  modelAccountId,
  modelPlaceOf,
  placeOf,
  POSITIONS_FILE,
  readLedgers,
  writeLedgers,
} from './ledgers';
