import { formatMoney, roundHalfAwayFromZero } from '../../foundation/format';

/** The amount without its sign: $1,234.50. */
export const formatUsd = (amount: number) => formatMoney(Math.abs(amount));

export const formatSignedUsd = (amount: number, isEstimated = false) =>
  `${isEstimated ? '≈ ' : ''}${formatMoney(amount, true)}`;

/** Uses the sign of the rounded amount, so that $0.00 is neutral. */
export function toneOfPnl(amount: number) {
  const cents = roundHalfAwayFromZero(amount);
  if (cents === 0) return 'neutral';
  return cents > 0 ? 'pos' : 'neg';
}

export const pnlColors = { pos: 'text-gain', neg: 'text-loss', neutral: '' };
