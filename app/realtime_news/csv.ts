/** Returns the row's value in a column, or the empty text. */
export type CsvRow = (column: string) => string;

/** The rows below the header. Those without any value are dropped. */
export function parseCsvRows(text: string): CsvRow[] {
  const [header = [], ...rows] = splitRows(text.replace(/^\uFEFF?[\r\n]*/, ''));
  const indexes = new Map(header.map((name, index) => [name.trim(), index]));
  return rows
    .filter((fields) => fields.some(Boolean))
    .map((fields) => (column) => fields[indexes.get(column) ?? fields.length] ?? '');
}

/** A quote opens a quoted stretch anywhere in a field. CRLF yields an empty row after each row. */
function splitRows(text: string): string[][] {
  const delimiter = /[",\r\n]/g;
  let row: string[] = [];
  const rows = [row];
  let field = '';
  let start = 0;
  while (delimiter.test(text)) {
    const at = delimiter.lastIndex - 1;
    field += text.slice(start, at);
    start = at + 1;
    if (text[at] === '"') {
      const end = findClosingQuote(text, start);
      field += text.slice(start, end).replaceAll('""', '"');
      start = delimiter.lastIndex = end + 1;
    } else {
      row.push(field);
      field = '';
      if (text[at] !== ',') rows.push((row = []));
    }
  }
  row.push(field + text.slice(start));
  return rows;
}

/** Returns the length of the text when the quote is never closed. */
function findClosingQuote(text: string, start: number): number {
  let at = text.indexOf('"', start);
  while (at >= 0 && text[at + 1] === '"') at = text.indexOf('"', at + 2);
  return at < 0 ? text.length : at;
}
