/** The header has room for a word: "Interactive Brokers" is IBKR there. */
export function shortProviderName(name: string): string {
  const short = name.replace(/\s+-\s.*$/s, '').trim();
  if (!short) return 'Provider';
  if (/^ib(?:kr)?$|interactive brokers/i.test(short)) return 'IBKR';
  if (/^yf(?:inance)?$|yahoo/i.test(short)) return 'YF';
  return /simulation demo/i.test(short) ? 'Simulation' : short;
}
