/*
 * Edits the filters that narrow the rows already scanned, without starting a scan. Each control
 * reads its value from the store and writes back through one helper, so the bar keeps no copy of
 * the filters. The sector choices are derived from the scanned rows, and the clear button appears
 * only while some filter differs from its default.
 */
import { X } from 'lucide-react';
import { localizeLabel } from '../../../charts';
import { useI18n } from '../../../foundation/i18n';
import { useStore } from '../../../foundation/store';
import { Button, SelectField } from '../../../foundation/ui';
import { countActiveFilters, listSectors, noFilters } from '../refine';
import type { ScannerStore } from '../scanner-store';
import { useScannerStrings } from '../strings';
import type { RefineFilters } from '../types';
import { Captioned, FilterBar } from './filter-bar';

/**
 * Pairs each filter value with the key of its label in the strings.
 */
const signalChoices = [
  ['ALL', 'all'],
  ['BULLISH', 'bullish'],
  ['BEARISH', 'bearish'],
] as const;

/**
 * Reads the unfiltered rows, so choosing one sector doesn't remove the others from the list.
 */
export function RefineBar({ store }: { store: ScannerStore }) {
  const { language } = useI18n();
  const strings = useScannerStrings();
  const { rows, filters } = useStore(store);
  // The filters are one nested object, so the unchanged fields must be copied along with the new
  // ones. The fresh object also makes memoized filtering run again.
  const change = (fields: Partial<RefineFilters>) =>
    store.set({ filters: { ...filters, ...fields } });
  // A bullish signal with a minimum score of 50 counts as 2. Passing the default filters to the
  // helper above overwrites every field and brings this to 0.
  const activeCount = countActiveFilters(filters);
  // The selected sector stays listed even if the latest scan has no row of it, since it still
  // filters.
  const sectors = [...new Set(['ALL', ...listSectors(rows), filters.sector])];

  // With no named sector and none selected, the set collapses to the single entry ALL, and the
  // sector field is left out because it would offer no choice.
  return (
    <FilterBar label={strings.refine}>
      <div className="flex h-8 items-center gap-1">
        {signalChoices.map(([signal, name]) => (
          <Button
            key={signal}
            size="small"
            tone="quiet"
            aria-pressed={filters.signal === signal}
            onClick={() => change({ signal })}
          >
            {strings[name]}
          </Button>
        ))}
      </div>
      {sectors.length > 1 && (
        <Captioned label={strings.sector}>
          <SelectField
            label={strings.sector}
            labelHidden
            className="w-52"
            options={sectors.map((value) => ({
              value,
              label: value === 'ALL' ? strings.all : localizeLabel(value, language),
            }))}
            value={filters.sector}
            onChange={(sector) => change({ sector })}
          />
        </Captioned>
      )}
      <Captioned label={`${strings.score} ≥`}>
        <input
          type="range"
          aria-label={strings.score}
          min={0}
          max={90}
          step={5}
          className="w-28"
          value={filters.minScore}
          onChange={(event) => change({ minScore: event.target.valueAsNumber })}
        />
        <span className="figure w-5 text-ink">{filters.minScore}</span>
      </Captioned>
      <Button
        size="small"
        aria-pressed={filters.alertsOnly}
        onClick={() => change({ alertsOnly: !filters.alertsOnly })}
      >
        {strings.alertsOnly}
      </Button>
      {activeCount > 0 && (
        <Button
          size="small"
          tone="quiet"
          title={strings.clearFilters}
          icon={<X size={12} aria-hidden />}
          onClick={() => change(noFilters)}
        >
          {activeCount} {strings.active}
        </Button>
      )}
    </FilterBar>
  );
}
