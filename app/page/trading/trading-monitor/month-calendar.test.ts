import { describe, expect, it } from 'vitest';
import { buildMonthCalendar, type DayResult } from './month-calendar';

const result = (date: string, netPnl: number) =>
  ({ date, netPnl, aggregatedTrades: 2 }) as DayResult;

describe('buildMonthCalendar', () => {
  it.each([
    ['2024-05', 5, '2024-04-28', '2024-06-01'],
    ['2024-06', 6, '2024-05-26', '2024-07-06'],
    ['2015-02', 4, '2015-02-01', '2015-02-28'],
    ['2026-12', 5, '2026-11-29', '2027-01-02'],
  ])('splits %s into %i weeks, from %s to %s', (month, count, first, last) => {
    const weeks = buildMonthCalendar(month, []);
    expect(weeks.map(({ label }) => label)).toEqual(
      Array.from({ length: count }, (_, index) => `W${index + 1}`),
    );
    expect([weeks[0]?.days[0]?.date, weeks.at(-1)?.days.at(-1)?.date]).toEqual([first, last]);
  });

  it('excludes days of adjacent months from a week’s totals', () => {
    const [week] = buildMonthCalendar('2024-05', [
      result('2024-04-30', 1000),
      result('2024-05-01', 20),
      result('2024-05-03', -50),
    ]);
    expect(week).toMatchObject({ netPnl: -30, executions: 4 });
    expect(week?.days.map(({ inMonth }) => inMonth)).toEqual([
      false,
      false,
      false,
      true,
      true,
      true,
      true,
    ]);
  });

  it('returns no weeks without a month', () => {
    expect(buildMonthCalendar('', [])).toEqual([]);
  });
});
