/*
 * Lists a company's recent SEC filings, with a toggle that narrows them to one form. The filings
 * arrive in the snapshot prop and the chosen form is the only local state, so switching it filters
 * what is already there and requests nothing. Loading, failure, an empty result and the list are
 * tested separately: a failure can stand above filings that did arrive, but it suppresses the
 * message that none were found.
 */
import { Archive } from 'lucide-react';
import { useState } from 'react';
import type { ResearchSnapshot } from '../../../../shared/research-snapshots';
import type { Tone } from '../../../foundation/ui';
import { Notice } from '../../../foundation/ui';
import { formatFilingDate } from '../parts/formatters';
import { Placeholder, TabPanel } from '../parts/tab-panel';
import { Toggle } from '../parts/toggles';
import { FilingListItem } from './filing-list-item';

/**
 * Applied after the form filter, so it limits the matching filings, not the ones searched.
 */
const MAX_LISTED_FILINGS = 25;

/**
 * Apart from `all`, each entry is compared with a filing's form by strict equality, so an amended
 * `10-K/A` would appear only under `all`.
 */
const filingFormFilters = ['all', '10-K', '10-Q', '8-K'];

const filingFormClasses: Record<string, Tone> = { '10-K': 'warn', '10-Q': 'gain', '8-K': 'warn' };

interface SecFilingsPanelProps {
  symbol: string;
  snapshot: ResearchSnapshot | null;
  loading: boolean;
  /** The reason if there is no SEC data. */
  failure: string | null;
}

export function SecFilingsPanel({ symbol, snapshot, loading, failure }: SecFilingsPanelProps) {
  const [filter, setFilter] = useState('all');
  const latest = snapshot?.filings ?? [];
  // Filtering comes before slicing: an 8-K in 30th place is still found when 8-K is chosen, though
  // `all` would cut it off.
  const filings = latest
    .filter(({ form }) => filter === 'all' || form === filter)
    .slice(0, MAX_LISTED_FILINGS);
  return (
    <TabPanel
      icon={Archive}
      title="SEC Filings"
      subtitle={`Recent filings for ${symbol}`}
      actions={
        <Toggle
          label="Form"
          options={filingFormFilters}
          labelOf={(form) => (form === 'all' ? 'All' : form)}
          value={filter}
          onChange={setFilter}
        />
      }
    >
      {!snapshot && loading && <Placeholder loading>Fetching filings from SEC EDGAR…</Placeholder>}
      <Notice tone="warn">{failure}</Notice>
      {snapshot && !failure && filings.length === 0 && (
        <Placeholder>
          {latest.length > 0
            ? `None among the ${latest.length} latest 10-K, 10-Q and 8-K filings.`
            : 'No 10-K, 10-Q or 8-K filings found.'}
        </Placeholder>
      )}
      {filings.length > 0 && (
        <ul className="-my-2.5 divide-y divide-line">
          {filings.map((filing) => (
            <FilingListItem
              key={filing.accessionNumber}
              filing={filing}
              tone={filingFormClasses[filing.form]}
              date={filing.filingDate}
              note={
                Boolean(filing.reportDate) &&
                filing.reportDate !== filing.filingDate &&
                `period ${formatFilingDate(filing.reportDate)}`
              }
              className="py-2.5"
            />
          ))}
        </ul>
      )}
    </TabPanel>
  );
}
