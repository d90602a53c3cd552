/*
 * Shows the AI watch list as a column of buttons, each of which reports its symbol through onOpen.
 * The items arrive finished and are drawn in the given order; only the insight is translated here,
 * by localizeReason. An empty list gives way to a notice, while the button for all insights stays
 * in both cases.
 */
import { BidiText } from '../../../foundation/i18n';
import { EmptyState, Panel, StatusDot } from '../../../foundation/ui';
import { localizeReason, useMarketTexts } from '../texts/localize';
import type { AiWatchItem } from '../types';
import { ForwardButton } from './forward-button';

/**
 * Maps an item's severity to the tone of its dot. A new severity needs an entry here, and "as
 * const" keeps the tones as literals instead of plain strings.
 */
const severityTones = { positive: 'gain', caution: 'warn', info: 'info' } as const;

interface AiWatchPanelProps {
  /**
   * Rows are keyed by position, so a repeated symbol would not clash. The evidence line and the
   * warning about a turned price appear only on items that carry them; buildAiWatchList sets
   * neither.
   */
  items: AiWatchItem[];
  /**
   * With null, the panel's actions hold no time label.
   */
  asOfLabel: string | null;
  sourceLabel: string;
  onOpen: (symbol: string) => void;
  onViewAll: () => void;
}

export function AiWatchPanel({
  items,
  asOfLabel,
  sourceLabel,
  onOpen,
  onViewAll,
}: AiWatchPanelProps) {
  const { strings, language } = useMarketTexts();
  return (
    <Panel
      flush
      title={strings.aiWatchTitle}
      note={sourceLabel}
      actions={
        asOfLabel && (
          <BidiText as="span" className="px-2 text-xs text-muted tabular-nums">
            {asOfLabel}
          </BidiText>
        )
      }
      className="[&_h2]:shrink-0 [&_h2]:text-accent"
    >
      <div className="flex flex-col p-2">
        {items.length === 0 && (
          <EmptyState title={strings.waitingForSignals}>{strings.aiWatchEmpty}</EmptyState>
        )}
        {items.map(({ symbol, insight, severity, evidence, isOutdated }, index) => (
          <button
            key={index}
            type="button"
            onClick={() => onOpen(symbol)}
            className="flex gap-3 rounded-sm px-3 py-2 text-start transition-colors hover:bg-white/4"
          >
            <span className="flex h-5 items-center">
              <StatusDot tone={severityTones[severity]} />
            </span>
            <span className="flex min-w-0 flex-col items-start">
              <span className="figure font-semibold">{symbol}</span>
              <BidiText as="span" className="text-sm text-soft">
                {localizeReason(insight, language)}
              </BidiText>
              {evidence && (
                <BidiText as="span" className="text-xs text-muted tabular-nums">
                  {evidence}
                </BidiText>
              )}
              {isOutdated && <span className="text-xs text-warn">{strings.priceTurned}</span>}
            </span>
          </button>
        ))}
        <ForwardButton className="m-2" onClick={onViewAll}>
          {strings.viewAllInsights}
        </ForwardButton>
      </div>
    </Panel>
  );
}
