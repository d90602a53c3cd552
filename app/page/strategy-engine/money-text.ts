/** Formats "USD 1,234.5". */
export function moneyText(amount: number | null | undefined, currency?: string | null): string {
  if (typeof amount !== 'number' || !Number.isFinite(amount)) return '--';
  const code = currency && /^[A-Z]{3}$/.test(currency) ? currency : 'USD';
  return `${code} ${amount.toLocaleString(undefined, { maximumFractionDigits: 2 })}`;
}
