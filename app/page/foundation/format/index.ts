export { formatBarLength, formatBarSize } from './bar-sizes';
export {
  createTimeFormat,
  formatAge,
  formatCalendarDate,
  formatClock,
  formatDayAndMinute,
  formatEtDate,
  formatEtDay,
  formatEtMinute,
  formatEtPaddedDate,
  formatEtYear,
  formatMoment,
  formatMomentToMinute,
  localDateString,
} from './dates';
export { currencySign, formatCompactUsd, formatMoney } from './money';
export {
  absentFigure,
  formatCompact,
  formatCount,
  formatFixed,
  formatInteger,
  formatPercent,
  formatSignedFixed,
  formatSignedPercent,
  isFigure,
  roundHalfAwayFromZero,
  type CompactStep,
  type Figure,
} from './numbers';
