import { useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { classNames } from './class-names';

export interface Column<Row> {
  key: string;
  title: string;
  /** Right-aligns the column and uses tabular digits. */
  figures?: boolean;
  cell: (row: Row) => ReactNode;
}

interface TableProps<Row> {
  label: string;
  columns: Column<Row>[];
  rows: Row[];
  rowKey: (row: Row, index: number) => string;
  /** Shown across all columns when there are no rows. */
  empty: ReactNode;
  /** Makes the rows selectable, by pointer and keyboard. */
  onSelect?: (row: Row) => void;
  selectedKey?: string | null;
  /** Limits the height; the head stays in place while the rows scroll. */
  className?: string;
}

const ROWS_PER_PAGE = 10;

const steps: Record<string, (index: number, last: number) => number> = {
  ArrowDown: (index, last) => Math.min(index + 1, last),
  ArrowUp: (index) => Math.max(index - 1, 0),
  PageDown: (index, last) => Math.min(index + ROWS_PER_PAGE, last),
  PageUp: (index) => Math.max(index - ROWS_PER_PAGE, 0),
  Home: () => 0,
  End: (_index, last) => last,
};

function isInsideControl(target: EventTarget): boolean {
  return target instanceof Element && target.closest('button, a, input, select') !== null;
}

export function Table<Row>({
  label,
  columns,
  rows,
  rowKey,
  empty,
  onSelect,
  selectedKey,
  className,
}: TableProps<Row>) {
  const body = useRef<HTMLTableSectionElement>(null);
  const [focusedKey, setFocusedKey] = useState<string | null>(null);

  // Only one row is in the tab order: the one last focused, else the selected one, else the first.
  const keys = rows.map(rowKey);
  const tabStop =
    [focusedKey, selectedKey].find((key) => key != null && keys.includes(key)) ?? keys[0];

  function onKeyDown(event: KeyboardEvent, row: Row, index: number) {
    if (isInsideControl(event.target)) return;
    const step = steps[event.key];
    if (step) {
      body.current?.rows[step(index, rows.length - 1)]?.focus();
    } else if (event.key === 'Enter' || event.key === ' ') {
      onSelect?.(row);
    } else {
      return;
    }
    event.preventDefault();
  }

  return (
    <div className={classNames('overflow-auto', className)}>
      <table
        role={onSelect && 'grid'}
        aria-label={label}
        className="w-full border-separate border-spacing-0"
      >
        <thead>
          <tr>
            {columns.map((column) => (
              <th
                key={column.key}
                scope="col"
                className={classNames(
                  'sticky top-0 z-10 h-8 border-b border-line bg-raised px-3 text-xs font-medium whitespace-nowrap text-muted first:ps-4 last:pe-4',
                  column.figures ? 'text-right' : 'text-start',
                )}
              >
                <span className="lang-text">{column.title}</span>
              </th>
            ))}
          </tr>
        </thead>
        <tbody ref={body}>
          {rows.length === 0 && (
            <tr>
              <td colSpan={columns.length}>{empty}</td>
            </tr>
          )}
          {rows.map((row, index) => {
            const key = keys[index]!;
            const selected = key === selectedKey;
            return (
              <tr
                key={key}
                {...(onSelect && {
                  tabIndex: key === tabStop ? 0 : -1,
                  'aria-selected': selected,
                  onFocus: () => setFocusedKey(key),
                  onKeyDown: (event) => onKeyDown(event, row, index),
                  onClick: (event) => {
                    if (!isInsideControl(event.target)) onSelect(row);
                  },
                })}
                className={classNames(
                  'group transition-colors focus-visible:-outline-offset-2',
                  onSelect && 'cursor-default',
                  selected ? 'bg-accent/8' : 'hover:bg-white/3',
                )}
              >
                {columns.map((column) => (
                  <td
                    key={column.key}
                    className={classNames(
                      'h-8 border-b border-line px-3 whitespace-nowrap group-last:border-b-0 first:ps-4 last:pe-4',
                      column.figures ? 'figure text-right' : 'text-start',
                    )}
                  >
                    {column.cell(row)}
                  </td>
                ))}
              </tr>
            );
          })}
        </tbody>
      </table>
    </div>
  );
}
