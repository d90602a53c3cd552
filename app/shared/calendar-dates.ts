/** Calendar dates as "YYYY-MM-DD", without a time of day or a zone. They compare as strings. */
const DAY_MS = 86_400_000;

/** UTC midnight of the date in milliseconds, or null for a day that doesn't exist. */
export function parseCalendarDate(text: string): number | null {
  if (!/^\d{4}-\d{2}-\d{2}$/.test(text)) return null;
  const milliseconds = Date.parse(`${text}T00:00:00Z`);
  // An overflowing day, such as February 30, would read as one in March.
  return !Number.isNaN(milliseconds) && toCalendarDate(milliseconds) === text ? milliseconds : null;
}

/** The UTC date of an instant in milliseconds. */
export function toCalendarDate(milliseconds: number): string {
  return new Date(milliseconds).toISOString().slice(0, 10);
}

export function addDays(date: string, days: number): string {
  return toCalendarDate(Date.parse(date) + days * DAY_MS);
}

/** 0 for Sunday to 6 for Saturday. */
export function weekdayOf(date: string): number {
  return new Date(date).getUTCDay();
}

export function isWeekend(date: string): boolean {
  return weekdayOf(date) % 6 === 0;
}
