import type { BrokerId } from './broker-records';
import { ORDER_TYPES, type OrderType } from './manual-orders';

/**
 * How brokers differ. Code asks here and compares no names, so that the
 * compiler names what a new broker or order type still needs.
 */
export interface BrokerTraits {
  /** The user chooses between paper and live trading. */
  hasModeToggle: boolean;
  /** Those that fill outside regular hours too. The others wait for the open. */
  extendedHours: readonly OrderType[];
  /** Those that may have a take-profit and a stop-loss of their own. */
  bracketEntries: readonly OrderType[];
  /** An order with exits may fill outside regular hours. */
  hasExtendedBrackets: boolean;
  /** Has current prices of its own for what is held. */
  pricesPositions: boolean;
  /** Orders for a day end with it. */
  endsDayOrders: boolean;
  /** Cancelling one leg of a bracket cancels the other, too. */
  cancelsLegsTogether: boolean;
  /** Refuses an order to close more shares than are held and not to be closed by another open one. */
  reservesShares: boolean;
  /** Orders to close more shares than are held may all fill while the app is closed. */
  mayOversell: boolean;
  /** Refuses an order beside an open one in the other direction, which it might trade with. */
  refusesWashTrades: boolean;
  /** The day's change in equity is its P&L. Elsewhere it may include deposits. */
  hasEquityWithoutDeposits: boolean;
}

export const brokerTraits: Readonly<Record<BrokerId, BrokerTraits>> = {
  simulation: {
    hasModeToggle: false,
    extendedHours: ORDER_TYPES,
    bracketEntries: ORDER_TYPES,
    hasExtendedBrackets: true,
    pricesPositions: false,
    endsDayOrders: false,
    cancelsLegsTogether: false,
    reservesShares: false,
    mayOversell: false,
    refusesWashTrades: false,
    hasEquityWithoutDeposits: true,
  },
  ib: {
    hasModeToggle: true,
    extendedHours: ['limit', 'stop'],
    bracketEntries: ORDER_TYPES,
    hasExtendedBrackets: true,
    pricesPositions: true,
    endsDayOrders: true,
    cancelsLegsTogether: false,
    reservesShares: false,
    mayOversell: true,
    refusesWashTrades: false,
    hasEquityWithoutDeposits: true,
  },
  alpaca: {
    hasModeToggle: true,
    extendedHours: ['limit'],
    bracketEntries: ['market', 'limit'],
    hasExtendedBrackets: false,
    pricesPositions: true,
    endsDayOrders: true,
    cancelsLegsTogether: true,
    reservesShares: true,
    mayOversell: false,
    refusesWashTrades: true,
    hasEquityWithoutDeposits: false,
  },
};
