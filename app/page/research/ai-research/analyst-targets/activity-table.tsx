/*
 * Renders recent analyst actions as a table with one row per action. The column list hands each
 * action to a small render function, and these deal with missing values and show an earlier grade
 * or target only when it differs from the new one.
 */
import { absentFigure, isFigure } from '../../../foundation/format';
import { Table, type Column } from '../../../foundation/ui';
import { formatFilingDate, formatTarget } from '../parts/formatters';
import { Section } from '../parts/tab-panel';
import type { AnalystAction } from '../types';
import { ratingTextClass } from './rating-tones';

/**
 * Keys must be lower case, because renderAction lowers the code before the lookup.
 */
const actionLooks = new Map([
  ['init', { label: 'Initiated', className: 'text-soft' }],
  ['main', { label: 'Maintained', className: 'text-muted' }],
  ['reit', { label: 'Reiterated', className: 'text-muted' }],
  ['up', { label: 'Upgrade', className: 'text-gain' }],
  ['down', { label: 'Downgrade', className: 'text-loss' }],
]);

function renderAction({ action }: AnalystAction) {
  // Both 'up' and 'UP' find 'Upgrade'; a missing action becomes an empty string, which has no
  // entry.
  const look = actionLooks.get(action?.toLowerCase() ?? '');
  // A code without an entry is shown as it came, in the muted colour.
  return <span className={look?.className ?? 'text-muted'}>{look?.label ?? action}</span>;
}

/**
 * The grades are compared exactly, so 'Hold' to 'Buy' shows "Buy (from Hold)", while an unchanged
 * grade shows once.
 */
function renderGrade({ toGrade, fromGrade }: AnalystAction) {
  return (
    <>
      <span className={ratingTextClass(toGrade ?? '')}>{toGrade}</span>
      {fromGrade && fromGrade !== toGrade && (
        <span className="text-muted"> (from {fromGrade})</span>
      )}
    </>
  );
}

function renderTarget({ currentPriceTarget: target, priorPriceTarget: prior }: AnalystAction) {
  // Without a new target the prior one is not shown either, as it would have nothing to be
  // compared with.
  if (!isFigure(target)) return <span className="text-muted">{absentFigure}</span>;
  return (
    <>
      {formatTarget(target)}
      {isFigure(prior) && prior !== target && (
        <span className="text-muted"> (was {formatTarget(prior)})</span>
      )}
    </>
  );
}

const columns: Column<AnalystAction>[] = [
  { key: 'date', title: 'Date', cell: ({ date }) => formatFilingDate(date, 'numeric') },
  { key: 'firm', title: 'Firm', cell: ({ firm }) => firm },
  { key: 'action', title: 'Action', cell: renderAction },
  { key: 'rating', title: 'Rating', cell: renderGrade },
  { key: 'target', title: 'Price Target', figures: true, cell: renderTarget },
];

/**
 * Opinions renders this only for a non-empty list. Rows are keyed by position, so the key says
 * nothing about which action a row holds.
 */
export function AnalystActivityTable({ actions }: { actions: AnalystAction[] }) {
  const caption = 'Recent Analyst Activity';
  return (
    <Section caption={caption}>
      <Table
        label={caption}
        columns={columns}
        rows={actions}
        rowKey={(_, index) => String(index)}
        empty={null}
        className="rounded-sm border border-line"
      />
    </Section>
  );
}
