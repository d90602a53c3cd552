import type { Instrument } from '../../../shared/broker-records';
import { isOptionCode } from '../../../shared/instruments';

/** Returns the fields that say what was traded. Alpaca has US shares, crypto pairs and options. */
export function describeAsset(code = ''): { symbol: string; instrument?: Instrument } {
  const symbol = code.toUpperCase();
  if (!isOptionCode(symbol)) return { symbol };
  return {
    symbol,
    instrument: {
      name: symbol,
      securityType: 'OPT',
      exchange: null,
      currency: 'USD',
      multiplier: 100,
    },
  };
}
