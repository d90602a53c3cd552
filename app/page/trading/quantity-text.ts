import type { Instrument } from '../../shared/broker-records';

/** The key of the text for a quantity of shares, contracts or a bond's face value. */
export function quantityTextOf({ instrument }: { instrument?: Instrument }) {
  if (!instrument || instrument.securityType === 'STK') return 'portfolio.shares';
  return instrument.securityType === 'BOND' ? 'portfolio.faceValue' : 'portfolio.contracts';
}
