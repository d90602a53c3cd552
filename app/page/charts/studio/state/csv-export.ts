import { etDateOf, etTimeOf } from '../../../../shared/market-time';
import { isFigure, type Figure } from '../../../foundation/format';
import type { StudioState } from '../types';

const CSV_HEADER = 'datetime_et,open,high,low,close,volume';

const plainDecimal = new Intl.NumberFormat('en-US', {
  useGrouping: false,
  maximumSignificantDigits: 17,
});

function toCell(value: Figure): string {
  if (!isFigure(value)) return '';
  const text = String(value);
  return text.includes('e') ? plainDecimal.format(value) : text;
}

/** HH:MM:SS, or empty for no limit. */
const toLimit = (time: string | null) => (time?.length === 5 ? `${time}:00` : (time ?? ''));

/** The loaded bars within the export window, which applies to each day and includes both ends. */
export function buildBarsCsv(state: StudioState): { fileName: string; text: string } | null {
  const { bars, loadedInfo } = state;
  if (bars.length === 0 || !loadedInfo) return null;
  const [from, to] = [toLimit(state.exportStartTime), toLimit(state.exportEndTime)];

  const rows: string[] = [];
  for (const { date, open, high, low, close, volume } of bars) {
    const instant = Date.parse(date);
    const time = etTimeOf(instant)!;
    if (time < from || (to && time > to)) continue;
    rows.push(
      `${etDateOf(instant)} ${time},${[open, high, low, close, volume].map(toCell).join()}`,
    );
  }

  const first = rows[0]?.slice(0, 10) ?? state.startDate;
  const last = rows.at(-1)?.slice(0, 10) ?? state.endDate;
  const dates = first === last ? first : `${first}_to_${last}`;
  return {
    fileName: `${loadedInfo.symbol}_${dates}_${loadedInfo.barSize.replaceAll(' ', '')}.csv`,
    text: [CSV_HEADER, ...rows].join('\n'),
  };
}

/** Downloads the CSV file. */
export function exportBarsCsv(state: StudioState): void {
  const csv = buildBarsCsv(state);
  if (!csv) return;
  const link = document.createElement('a');
  link.href = URL.createObjectURL(new Blob([csv.text], { type: 'text/csv;charset=utf-8;' }));
  link.download = csv.fileName;
  link.click();
  URL.revokeObjectURL(link.href);
}
