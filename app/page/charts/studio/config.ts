import { createLogger } from '../../foundation/logger';

export const DEFAULT_SYMBOL = 'SOXL';

export const rthStartTime = '09:30:00';
export const rthEndTime = '16:00:00';

export const chartBarSizeGroups = [
  { label: 'Seconds', values: ['1 secs', '5 secs', '10 secs', '15 secs', '30 secs'] },
  { label: 'Minutes', values: ['1 min', '2 mins', '3 mins', '5 mins', '15 mins', '30 mins'] },
  { label: 'Hours', values: ['1 hour', '4 hours'] },
  { label: 'Higher timeframe', values: ['1 day', '1 week'] },
];

/** Shortest first. */
export const chartBarSizeValues = chartBarSizeGroups.flatMap(({ values }) => values);

/** The spans that a live chart can keep in view. */
export const liveWindows = [
  { value: '15 M', label: '15 min' },
  { value: '30 M', label: '30 min' },
  { value: '60 M', label: '60 min' },
  { value: '2 H', label: '2 hours' },
  { value: '1 D', label: '1 day' },
];

export const logger = createLogger('FullScreenChart');
