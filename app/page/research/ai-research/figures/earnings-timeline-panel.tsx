import { CalendarDays } from 'lucide-react';
import type {
  ResearchFiling,
  ResearchQuarter,
  ResearchSnapshot,
} from '../../../../shared/research-snapshots';
import { absentFigure, formatSignedPercent, type Figure } from '../../../foundation/format';
import { Notice } from '../../../foundation/ui';
import { formatFilingDate, formatLargeUsd, withDollar } from '../parts/formatters';
import { MetricTile } from '../parts/metric-tile';
import { Caption, Placeholder, Section, TabPanel } from '../parts/tab-panel';
import { FilingLink, FilingListItem } from './filing-list-item';
import { NoQuarterNote } from './no-quarter-note';

const MAX_TIMELINE_ENTRIES = 8;

function YearOverYear({ percent }: { percent: Figure }) {
  return (
    <span className={(percent ?? 0) >= 0 ? 'text-gain' : 'text-loss'}>
      {formatSignedPercent(percent, 1)} YoY
    </span>
  );
}

function LatestResults(props: { quarter: ResearchQuarter; filing: ResearchFiling | null }) {
  const { quarter, filing } = props;
  return (
    <div className="rounded-sm border border-gain/20 bg-gain/4 p-4">
      <div className="flex items-start justify-between gap-3">
        <div>
          <Caption className="text-gain">Latest Results</Caption>
          <p className="text-lg font-semibold">
            Quarter ending {formatFilingDate(quarter.periodEnd)}{' '}
            {quarter.filed && (
              <span className="ms-1 text-sm font-normal text-muted">
                filed {formatFilingDate(quarter.filed)}
              </span>
            )}
          </p>
        </div>
        {filing && <FilingLink filing={filing} label={filing.form} />}
      </div>
      <div className="mt-3 grid grid-cols-2 gap-2 md:grid-cols-4">
        <MetricTile
          label="Revenue"
          value={formatLargeUsd(quarter.revenue.latest?.value)}
          sub={<YearOverYear percent={quarter.revenueChangePct} />}
        />
        <MetricTile
          label="Net Income"
          value={formatLargeUsd(quarter.netIncome.latest?.value)}
          sub={<YearOverYear percent={quarter.netIncomeChangePct} />}
        />
        <MetricTile
          label="Diluted EPS"
          value={withDollar(quarter.epsDiluted.latest?.value.toFixed(2) ?? absentFigure)}
        />
        <MetricTile label="Net Margin" value={formatSignedPercent(quarter.netMarginPct, 1)} />
      </div>
    </div>
  );
}

function TimelineEntry({ filing }: { filing: ResearchFiling }) {
  const { filingDate, reportDate } = filing;
  const hasTwoDates = Boolean(filingDate && reportDate) && filingDate !== reportDate;
  return (
    <FilingListItem
      filing={filing}
      date={reportDate || filingDate}
      note={
        hasTwoDates &&
        `filed ${formatFilingDate(filingDate)} · period ${formatFilingDate(reportDate)}`
      }
      className="relative py-2 ps-4 before:absolute before:-start-[4.5px] before:top-3.5 before:size-2 before:rounded-full before:bg-dim"
    />
  );
}

interface EarningsTimelinePanelProps {
  snapshot: ResearchSnapshot | null;
  loading: boolean;
  /** The reason if there is no SEC data. */
  failure: string | null;
}

export function EarningsTimelinePanel({ snapshot, loading, failure }: EarningsTimelinePanelProps) {
  const quarter = snapshot?.earnings.latestQuarter;
  const reports = (snapshot?.filings ?? [])
    .filter(({ form }) => form === '10-Q' || form === '10-K')
    .slice(0, MAX_TIMELINE_ENTRIES);
  return (
    <TabPanel
      icon={CalendarDays}
      title="Earnings Timeline"
      subtitle="Recent quarterly + annual results"
    >
      {!snapshot && loading && <Placeholder loading>Fetching earnings history…</Placeholder>}
      <Notice tone="warn">{failure}</Notice>
      {snapshot && !failure && !quarter && reports.length === 0 && (
        <Placeholder>No earnings data found.</Placeholder>
      )}
      {quarter && !quarter.periodEnd && <NoQuarterNote />}
      {snapshot && quarter?.periodEnd && (
        <LatestResults quarter={quarter} filing={snapshot.earnings.latestResultsFiling} />
      )}
      {reports.length > 0 && (
        <Section caption="Recent Filings">
          <ol className="ms-1 border-s border-line-strong">
            {reports.map((filing) => (
              <TimelineEntry key={filing.accessionNumber} filing={filing} />
            ))}
          </ol>
        </Section>
      )}
    </TabPanel>
  );
}
