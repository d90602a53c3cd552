/*
 * Shows the company's description beside its price chart. Text and tags come from the loaded
 * company data, and each missing piece has a fallback, so the tab can render before anything has
 * arrived.
 */
import { PriceActionChart } from '../../../ai-panels';
import { Panel } from '../../../foundation/ui';
import { formatYearEnd } from '../parts/formatters';
import { Tags } from '../parts/tab-panel';
import type { CompanyData } from '../state/company-data';

export function OverviewTab({ symbol, data }: { symbol: string; data: CompanyData }) {
  // Undefined until a snapshot exists; the title then falls back to the symbol and the tags are
  // left out.
  const company = data.snapshot?.company;
  // Last resort of the description: the `||` chain also skips empty strings on its way here.
  const placeholder = data.snapshotLoading
    ? 'Loading company info...'
    : 'Company description unavailable.';
  return (
    <div className="grid items-start gap-4 lg:grid-cols-[minmax(0,1fr)_minmax(0,2.4fr)]">
      <Panel title={`About ${company?.name || symbol}`}>
        <div className="flex flex-col gap-3">
          <p className="leading-relaxed text-soft">
            {data.description || company?.sicDescription || placeholder}
          </p>
          {data.descriptionLoading && (
            <p className="animate-pulse text-sm text-muted">generating...</p>
          )}
          {company && (
            <Tags
              tags={[
                company.exchanges.join(', '),
                company.sicDescription,
                company.fiscalYearEnd && `FY ends ${formatYearEnd(company.fiscalYearEnd)}`,
              ]}
            />
          )}
        </div>
      </Panel>
      <PriceActionChart symbol={symbol} dayChangePercent={data.quote?.changePercent ?? null} />
    </div>
  );
}
