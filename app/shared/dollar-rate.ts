interface AccountCurrency {
  baseCurrency: string | null;
  dollarRate?: number | null;
}

/**
 * The value of a dollar in the account's currency, or null if it is unknown. Prices, orders and the
 * P&L of strategies are in dollars, the account's figures in its own currency.
 */
export const dollarRateOf = ({ baseCurrency, dollarRate }: AccountCurrency): number | null =>
  !baseCurrency || baseCurrency === 'USD' ? 1 : dollarRate || null;
