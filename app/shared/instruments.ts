import type { BrokerOrder, Instrument } from './broker-records';

/** The underlying, its expiry, C or P, and the strike in thousandths: `AAPL260116C00200000`. */
const optionCode = /^([A-Z0-9.]+?) ?(\d\d)(\d\d)(\d\d)([CP])(\d{8})$/;
const months = 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'.split(' ');

export const isOptionCode = (text: string): boolean => optionCode.test(text.trim().toUpperCase());

function writeOption(code: string): string {
  const [, underlying, year, month, day, right, strike] = optionCode.exec(code) ?? [];
  if (!underlying) return code;
  const expiry = `${Number(day)} ${months[Number(month) - 1]} 20${year}`;
  return `${underlying} ${expiry} ${Number(strike) / 1000} ${right === 'C' ? 'Call' : 'Put'}`;
}

/** The name of a position, order or fill for people: `AAPL`, `AAPL 16 Jan 2026 200 Call`. */
export const instrumentName = ({
  symbol,
  instrument,
}: Pick<BrokerOrder, 'symbol' | 'instrument'>): string =>
  instrument ? writeOption(instrument.name) : symbol;

/** Where it trades, and in which currency: `LSEETF · USD`. */
export const instrumentListing = ({ exchange, currency }: Instrument): string =>
  [exchange, currency].filter(Boolean).join(' · ');
