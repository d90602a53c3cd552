import { X } from 'lucide-react';
import { useMemo } from 'react';
import { translateCodedText, useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { IconButton, Notice } from '../../foundation/ui';
import { useDesk } from '../desk/desk';
import { findStrategyWaits, listSymbols, type StrategyWait } from './strategy-waits';
import { useClosedCards } from './use-closed-cards';

function textKeyOf({ kind, missing }: StrategyWait) {
  if (kind === 'missed' && missing === 'computer') return 'strategyWaits.missed.computer';
  return kind === 'waiting' || missing !== 'account'
    ? (`strategyWaits.${kind}` as const)
    : (`strategyWaits.${kind}.account` as const);
}

/**
 * Lists the strategies that can't run, ran late or missed a run because prices or the account were
 * missing.
 */
export function StrategyWaitsNotice() {
  const { t } = useI18n();
  const { strategies } = useDesk();
  const runs = useStore(strategies, (state) => state.runs);
  // Read without subscribing: the bars change with every price, hundreds of times a second.
  const waits = useMemo(
    () => findStrategyWaits(runs, strategies.get().strategyBars),
    [runs, strategies],
  );
  const closedCards = useClosedCards();
  return waits
    .filter(({ id }) => !closedCards.isClosed(id))
    .map((wait) => (
      <Notice
        key={wait.id}
        tone={wait.kind === 'waiting' ? 'warn' : 'loss'}
        className="flex items-start gap-3"
      >
        <div className="min-w-0 flex-1">
          <p className="font-medium">
            {t(textKeyOf(wait), {
              strategy: wait.strategyName,
              symbols: listSymbols(wait.symbols),
              time: wait.at,
            })}
          </p>
          {wait.error && <p dir="auto">{translateCodedText(t, wait.error)}</p>}
        </div>
        {wait.kind === 'missed' && (
          <IconButton
            size="small"
            label={t('strategyApprovals.close')}
            onClick={() => closedCards.close(wait.id)}
          >
            <X size={14} />
          </IconButton>
        )}
      </Notice>
    ));
}
