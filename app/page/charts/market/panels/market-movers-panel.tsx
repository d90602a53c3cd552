/*
 * Shows what moves the market, in one of two forms under the same title. Catalysts become cards
 * whose ticker buttons call onOpenSymbol; without catalysts, Wire lists news items with their time
 * and source. MarketMoversPanel makes that choice anew on each render from its props and keeps no
 * state of its own.
 */
import type { MarketCatalyst } from '../../../../shared/market-story';
import type { RealtimeNewsFeedItem } from '../../../../shared/realtime-news';
import { BidiText } from '../../../foundation/i18n';
import { Button, EmptyState, Panel, StatusDot } from '../../../foundation/ui';
import { formatEtStamp } from '../figures';
import { catalystConfidenceLabel, useMarketTexts } from '../texts/localize';

function DirectionGlyph({ direction }: Pick<MarketCatalyst, 'direction'>) {
  if (direction === 'bullish') return <span className="text-gain">▲</span>;
  if (direction === 'bearish') return <span className="text-loss">▼</span>;
  // Catches each direction other than the two above, so a new one would also get the diamond.
  return <span className="text-warn">◆</span>;
}

interface CatalystCardProps {
  catalyst: MarketCatalyst;
  onOpenSymbol: (symbol: string) => void;
}

/**
 * Title and summary are shown as delivered; only the confidence goes through a translated label.
 * Tickers are keyed by position, so a repeated one does no harm, and a catalyst without tickers
 * leaves an empty row that the empty:hidden class removes.
 */
function CatalystCard({ catalyst, onOpenSymbol }: CatalystCardProps) {
  const { language } = useMarketTexts();
  return (
    <li className="flex gap-2.5 rounded-sm bg-raised p-3">
      <DirectionGlyph direction={catalyst.direction} />
      <div className="min-w-0 flex-1">
        <div className="flex items-baseline justify-between gap-3">
          <BidiText as="h3" className="font-medium">
            {catalyst.title}
          </BidiText>
          <span className="shrink-0 text-xs text-muted">
            {catalystConfidenceLabel(catalyst.confidence, language)}
          </span>
        </div>
        <BidiText as="p" className="mt-0.5 text-sm text-soft">
          {catalyst.summary}
        </BidiText>
        <div className="mt-2 flex flex-wrap gap-1.5 empty:hidden">
          {catalyst.tickers.map((ticker, index) => (
            <Button key={index} size="small" onClick={() => onOpenSymbol(ticker)}>
              <span className="figure">{ticker}</span>
            </Button>
          ))}
        </div>
      </div>
    </li>
  );
}

/**
 * Items are keyed by itemUid, which therefore has to be unique in the list. Long headlines are cut
 * off by the layout, so the title attribute repeats the full text. Without updatedAt the closing
 * line is left out.
 */
function Wire({ items, updatedAt }: { items: RealtimeNewsFeedItem[]; updatedAt: string | null }) {
  const { strings, language } = useMarketTexts();
  return (
    <>
      <ul className="space-y-2">
        {items.map(({ itemUid, title, publishedAtUtc, sourceName }) => (
          <li key={itemUid} className="flex items-baseline gap-3">
            <span className="figure min-w-20 shrink-0 text-xs text-muted">
              {formatEtStamp(publishedAtUtc, language)}
            </span>
            <bdi title={title} className="min-w-0 truncate">
              {title}
            </bdi>
            <span className="ms-auto shrink-0 text-xs text-muted">
              <bdi>{sourceName}</bdi>
            </span>
          </li>
        ))}
      </ul>
      {updatedAt && (
        <p className="mt-3 text-xs text-muted">
          {strings.wireUpdated} <span className="figure">{formatEtStamp(updatedAt, language)}</span>
        </p>
      )}
    </>
  );
}

interface MarketMoversPanelProps {
  catalysts: MarketCatalyst[];
  /**
   * Matters only while there are no catalysts: it then keeps the panel open and adds the progress
   * note.
   */
  aiLoading: boolean;
  wire: RealtimeNewsFeedItem[];
  wireUpdatedAt: string | null;
  onOpenSymbol: (symbol: string) => void;
}

/** The story's catalysts, or the latest news until there are any. */
export function MarketMoversPanel({
  catalysts,
  aiLoading,
  wire,
  wireUpdatedAt,
  onOpenSymbol,
}: MarketMoversPanelProps) {
  // Has to stay above the returns below, because React needs the same hooks in the same order on
  // each render.
  const { strings } = useMarketTexts();
  if (catalysts.length > 0) {
    return (
      <Panel title={strings.marketMovers} note={strings.aiResearch}>
        <ul className="grid gap-2 @3xl:grid-cols-2">
          {catalysts.map((catalyst, index) => (
            <CatalystCard key={index} catalyst={catalyst} onOpenSymbol={onOpenSymbol} />
          ))}
        </ul>
      </Panel>
    );
  }
  // With no news and no research under way there is nothing to announce, so the whole panel
  // disappears. While research runs, an empty wire passes this line and ends in the EmptyState
  // below.
  if (wire.length === 0 && !aiLoading) return null;
  const progress = aiLoading && (
    <span className="flex items-center gap-2 px-2 text-sm text-muted">
      <StatusDot tone="gain" live />
      {strings.researchingCatalysts}
    </span>
  );
  // News and progress are independent: with news present and research running, the list appears
  // together with the note in the panel's actions.
  return (
    <Panel title={strings.marketMovers} note={strings.marketWire} actions={progress}>
      {wire.length > 0 ? (
        <Wire items={wire} updatedAt={wireUpdatedAt} />
      ) : (
        <EmptyState title={strings.readingTape}>{strings.catalystsEmpty}</EmptyState>
      )}
    </Panel>
  );
}
