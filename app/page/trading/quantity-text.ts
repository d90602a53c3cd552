import type { Instrument } from '../../shared/broker-records';

const textsByType = {
  STK: 'portfolio.shares',
  FUND: 'portfolio.shares',
  BOND: 'portfolio.faceValue',
  BILL: 'portfolio.faceValue',
  CASH: 'portfolio.amount',
} as const;

/** The key of the text for a quantity of shares, contracts, a bond's face value or a currency. */
export function quantityTextOf({ instrument }: { instrument?: Instrument }) {
  const type = (instrument?.securityType ?? 'STK') as keyof typeof textsByType;
  return textsByType[type] ?? 'portfolio.contracts';
}
