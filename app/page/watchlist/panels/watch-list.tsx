import { ListPlus, Plus } from 'lucide-react';
import { useState, type KeyboardEvent, type SubmitEvent } from 'react';
import { normalizeSymbol, normalizeSymbolList, replaceSlash } from '../../../shared/symbols';
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { EmptyState, IconButton, TextField } from '../../foundation/ui';
import { useDesk } from '../desk/desk';
import { addSymbol } from '../list/list-changes';
import { WatchlistRow } from './watchlist-row';

/** Companies that have no shares without a class: "BRK B" is one symbol, "AAPL A" are two. */
const SHARE_CLASS = /\b(AKO|BF|BRK|CRD|MOG) +([AB])\b/g;

/** Parses one or several symbols, such as "AAPL, MSFT". */
function readSymbols(text: string) {
  const words = replaceSlash(text.replace(SHARE_CLASS, '$1.$2')).split(/[\s,;]+/);
  return {
    symbols: normalizeSymbolList(words.map((word) => normalizeSymbol(word))),
    // A single character may be the start of "$AAPL".
    refused: words.filter((word) => word.length > 1 && !normalizeSymbol(word)),
  };
}

function AddSymbol() {
  const { t } = useI18n();
  const { list } = useDesk();
  const [text, setText] = useState('');
  const [isKnown, setIsKnown] = useState(false);
  const { symbols, refused } = readSymbols(text);
  const refusal = refused[0] && t('watchlist.unsupportedSymbol', { symbol: refused[0] });

  function add(event: SubmitEvent) {
    event.preventDefault();
    if (symbols.length === 0) return;
    const { items } = list.get();
    const added = symbols.filter((symbol) => !items.has(symbol));
    setIsKnown(added.length === 0);
    if (added.length === 0) return;
    for (const symbol of added) addSymbol(list, symbol);
    setText(refused.join(' '));
  }

  return (
    <form onSubmit={add} className="flex items-start gap-2 border-b border-line p-3">
      <TextField
        label={t('watchlist.addSymbolPlaceholder')}
        labelHidden
        placeholder={t('watchlist.addSymbolPlaceholder')}
        error={refusal || (isKnown && t('watchlist.alreadyListed'))}
        value={text}
        onChange={(typed) => {
          setText(typed.toUpperCase());
          setIsKnown(false);
        }}
        autoComplete="off"
        spellCheck={false}
        className="flex-1"
      />
      <IconButton
        type="submit"
        tone="plain"
        label={t('watchlist.addSymbol')}
        disabled={symbols.length === 0}
      >
        <Plus size={16} />
      </IconButton>
    </form>
  );
}

/** Moves between rows with the arrow keys. Tab reaches only one row, however long the list. */
function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const row = (event.target as Element).closest('li');
  const next = { ArrowDown: row?.nextElementSibling, ArrowUp: row?.previousElementSibling }[
    event.key
  ];
  if (!next) return;
  event.preventDefault();
  next.querySelector('button')?.focus();
}

/** The watched symbols in alphabetical order. */
export function WatchList() {
  const { t } = useI18n();
  const desk = useDesk();
  const symbols = useStore(desk.list, (state) => state.symbols);
  const selectedSymbol = useStore(desk.list, (state) => state.selectedSymbol);
  const sorted = symbols.toSorted((first, second) => first.localeCompare(second));
  // The selected symbol may be that of a position, without a row here.
  const tabStop = sorted.find((symbol) => symbol === selectedSymbol) ?? sorted[0];
  return (
    <div className="flex h-full flex-col">
      <AddSymbol />
      {symbols.length === 0 ? (
        <EmptyState icon={<ListPlus size={18} />} title={t('watchlist.emptyTitle')}>
          {t('watchlist.emptyDescription')}
        </EmptyState>
      ) : (
        <ul onKeyDown={moveFocus} className="min-h-0 flex-1 space-y-0.5 overflow-y-auto p-2">
          {sorted.map((symbol) => (
            <WatchlistRow key={symbol} symbol={symbol} isTabStop={symbol === tabStop} />
          ))}
        </ul>
      )}
    </div>
  );
}
