import { formatMoney } from '../../foundation/format';

/** The amount without its sign: $1,234.50. */
export const formatUsd = (amount: number) => formatMoney(Math.abs(amount));

/** The sign is that of the unrounded amount, like the colour of `toneOfPnl`. */
export const formatSignedUsd = (amount: number) => (amount >= 0 ? '+' : '-') + formatUsd(amount);

export const toneOfPnl = (amount: number) => (amount >= 0 ? 'pos' : 'neg');

export const pnlColors = { pos: 'text-gain', neg: 'text-loss' };
