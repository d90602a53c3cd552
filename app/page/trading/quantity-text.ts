import type { BrokerOrder } from '../../shared/broker-records';
import { isCryptoPair } from '../../shared/symbols';

const textsByType = {
  STK: 'portfolio.shares',
  FUND: 'portfolio.shares',
  BOND: 'portfolio.faceValue',
  BILL: 'portfolio.faceValue',
  CASH: 'portfolio.amount',
} as const;

/** The key of the text for a quantity: shares, coins, contracts, a bond's face value, a currency. */
export function quantityTextOf({ symbol, instrument }: Pick<BrokerOrder, 'symbol' | 'instrument'>) {
  if (!instrument && isCryptoPair(symbol)) return 'portfolio.coins';
  const type = (instrument?.securityType ?? 'STK') as keyof typeof textsByType;
  return textsByType[type] ?? 'portfolio.contracts';
}
