import { isTradingDay, marketEarlyClose, sessionMinutes } from '../../app/shared/trading-calendar';
import { shapeWalk, type WalkShape } from './walk';

export const minutesPerDay = 24 * 60;

/** In minutes after midnight. */
export interface SessionHours {
  premarketOpen: number;
  regularOpen: number;
  regularClose: number;
  extendedClose: number;
}

/** How volatility and volume are distributed over the minutes of a day. */
export interface DayShape {
  /** Null on days without a session, and for pairs, which trade around the clock. */
  hours: SessionHours | null;
  /** Volatility of the whole day, relative to an ordinary trading day. */
  deviation: number;
  movement: WalkShape;
  /** Volume per minute, relative to an ordinary day's total. */
  volume: Float64Array;
}

function shapeDay(
  hours: SessionHours | null,
  deviation: number,
  dayVolume: number,
  movement: (minute: number) => number,
  volume: (minute: number) => number,
): DayShape {
  const minutes = Array.from({ length: minutesPerDay }, (_, minute) => minute);
  const volumes = minutes.map(volume);
  // Trades of the always-open market are added to the day's volume.
  const isOpen = (minute: number) =>
    !hours || (minute >= hours.premarketOpen && minute < hours.extendedClose);
  const total = volumes.reduce((sum, part, minute) => sum + (isOpen(minute) ? part : 0), 0);
  return {
    hours,
    deviation,
    movement: shapeWalk(minutes.map(movement)),
    volume: Float64Array.from(volumes, (part) => (part * dayVolume) / total),
  };
}

/** Busy after the open, quiet at noon, busy again before the close. */
function exchangeCurve(hours: SessionHours, premarket: number, afterHours: number, night: number) {
  const { premarketOpen, regularOpen, regularClose, extendedClose } = hours;
  return (minute: number) => {
    if (minute < premarketOpen || minute >= extendedClose) return night;
    if (minute < regularOpen) {
      return premarket * (0.2 + (minute - premarketOpen) / (regularOpen - premarketOpen));
    }
    if (minute >= regularClose) {
      return afterHours * (0.2 + (extendedClose - minute) / (extendedClose - regularClose));
    }
    const passed = (minute - regularOpen) / (regularClose - regularOpen);
    return 0.6 + 2.2 * Math.exp(-9 * passed) + 1.4 * Math.exp(10 * (passed - 1));
  };
}

function shapeTradingDay(hours: SessionHours): DayShape {
  return shapeDay(
    hours,
    1,
    1,
    exchangeCurve(hours, 0.35, 0.2, 0.02),
    exchangeCurve(hours, 0.04, 0.07, 0.01),
  );
}

const ordinaryDay = shapeTradingDay(sessionMinutes);
const shortDay = shapeTradingDay({
  ...sessionMinutes,
  regularClose: sessionMinutes.regularClose - 3 * 60,
  extendedClose: sessionMinutes.extendedClose - 3 * 60,
});
/** A weekend or holiday: news moves the next price slightly. */
const closedDay = shapeDay(
  null,
  0.3,
  0.04,
  () => 1,
  () => 1,
);

export function shapeOfExchangeDay(date: string): DayShape {
  if (!isTradingDay(date)) return closedDay;
  return marketEarlyClose(date) ? shortDay : ordinaryDay;
}

/** A UTC day. Most volume is traded while both Europe and America are awake. */
export const cryptoDay: DayShape = shapeDay(
  null,
  1,
  1,
  () => 1,
  (minute) => 1 + 0.5 * Math.sin(((minute - 9 * 60) / minutesPerDay) * 2 * Math.PI),
);
