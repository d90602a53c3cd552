/*
 * Edits the criteria that decide which stocks a scan covers and how they are sorted. The fields
 * read the criteria from the store and send partial changes back, and a preset button sends
 * several fields at once. Select fields work with text, so numbers are converted on the way in and
 * out. The price fields alone hold local state, namely the text as it was typed.
 */
import { X } from 'lucide-react';
import { useState } from 'react';
import type { ScannerSortKey } from '../../../../shared/scanner';
import { useStore } from '../../../foundation/store';
import { Button, IconButton, NumberField, SelectField, TextField } from '../../../foundation/ui';
import { changeCriteria, type ScannerStore } from '../scanner-store';
import { useScannerStrings } from '../strings';
import type { ScanCriteria } from '../types';
import { Captioned, FilterBar } from './filter-bar';

/**
 * Market caps are kept in whole dollars, so 5 billion is 5000000000.
 */
const BILLION = 1_000_000_000;

/**
 * A value must equal the text of the stored number exactly, or the field finds no matching option.
 * The label is wrapped in left-to-right isolate characters, which keep a text such as $5B+ in
 * order inside right-to-left text.
 */
const capOptions = [1, 5, 10, 50, 100].map((billions) => ({
  value: String(billions * BILLION),
  label: `\u2066$${billions}B+\u2069`,
}));

/**
 * The name doubles as the button's key and the key of its label. The remaining fields are sent as
 * the change, so a field added here is applied too. Each cap must be one of the options above to
 * show as selected.
 */
const presets = [
  { name: 'momentum', minMarketCap: 10 * BILLION, minPrice: 20 },
  { name: 'volume', minMarketCap: BILLION, minPrice: 5 },
  { name: 'largeCap', minMarketCap: 50 * BILLION, minPrice: 50 },
] as const;

/**
 * The price is the stored number and remains the authority. The typed text only affects how it is
 * displayed.
 */
interface PriceFieldProps {
  label: string;
  price: number;
  onChange: (price: number) => void;
}

/** Keeps the text as typed while it equals the price, so that the field can be cleared. */
function PriceField({ label, price, onChange }: PriceFieldProps) {
  // Clearing the field stores 0 while the text stays empty, because Number('') is 0 and so
  // matches. If a preset then sets the price to 20, the empty text no longer matches and the field
  // shows 20.
  const [typed, setTyped] = useState(String(price));
  return (
    <NumberField
      label={label}
      labelHidden
      min={0}
      step="any"
      className="w-18"
      value={Number(typed) === price ? typed : String(price)}
      onChange={(text) => {
        // Both must be updated: the text keeps forms such as 1.50 as typed, and the number is what
        // the criteria store.
        setTyped(text);
        onChange(Number(text));
      }}
    />
  );
}

/** The criteria of the next scan. Changing them doesn't start one. */
export function UniverseBar({ store }: { store: ScannerStore }) {
  const strings = useScannerStrings();
  const criteria = useStore(store, (state) => state.criteria);
  // Callers name only the fields they change.
  const change = (fields: Partial<ScanCriteria>) => changeCriteria(store, fields);

  // The value 0 stands for any market cap. The button that clears the symbols is hidden while the
  // text is only spaces.
  return (
    <FilterBar label={strings.scanUniverse}>
      <Captioned label={strings.cap}>
        <SelectField
          label={strings.cap}
          labelHidden
          className="w-24"
          options={[{ value: '0', label: strings.any }, ...capOptions]}
          value={String(criteria.minMarketCap)}
          onChange={(value) => change({ minMarketCap: Number(value) })}
        />
      </Captioned>
      <Captioned label={`${strings.price} $`}>
        <PriceField
          label={strings.minPrice}
          price={criteria.minPrice}
          onChange={(minPrice) => change({ minPrice })}
        />
        –
        <PriceField
          label={strings.maxPrice}
          price={criteria.maxPrice}
          onChange={(maxPrice) => change({ maxPrice })}
        />
      </Captioned>
      <Captioned label={strings.sort}>
        <SelectField
          label={strings.sort}
          labelHidden
          className="w-28"
          options={[
            { value: 'opportunityScore', label: strings.score },
            { value: 'volumeRatio', label: strings.volume },
            { value: 'changePercent', label: strings.changePct },
          ]}
          value={criteria.sortBy}
          onChange={(value) => change({ sortBy: value as ScannerSortKey })}
        />
      </Captioned>
      <Captioned label={strings.symbols}>
        <TextField
          label={strings.symbols}
          labelHidden
          className="w-40"
          spellCheck={false}
          placeholder={strings.symbolsPlaceholder}
          value={criteria.symbols}
          onChange={(symbols) => change({ symbols })}
        />
        {criteria.symbols.trim() && (
          <IconButton
            size="small"
            label={strings.clearSymbols}
            onClick={() => change({ symbols: '' })}
          >
            <X size={14} />
          </IconButton>
        )}
      </Captioned>
      <Captioned label={strings.presets}>
        {presets.map(({ name, ...fields }) => (
          <Button key={name} size="small" onClick={() => change(fields)}>
            {strings[name]}
          </Button>
        ))}
      </Captioned>
    </FilterBar>
  );
}
