import { X } from 'lucide-react';
import { useMemo } from 'react';
import { BidiText, translateCodedText, useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { Button, IconButton, Notice } from '../../foundation/ui';
import { useDesk } from '../desk/desk';
import { findStrategyNotices, isOfPast, listSymbols } from './strategy-notices';
import { useClosedCards } from './use-closed-cards';

/** Lists the strategies that fail, wait, ran late or not at all, or go on in another way. */
export function StrategyNoticeList() {
  const { t } = useI18n();
  const { strategies, strategyMemory } = useDesk();
  const runs = useStore(strategies, (state) => state.runs);
  // Read without subscribing: the bars change with every price, hundreds of times a second.
  const notices = useMemo(
    () => findStrategyNotices(runs, strategies.get().strategyBars),
    [runs, strategies],
  );
  const closedCards = useClosedCards();
  return notices
    .filter(({ id }) => !closedCards.isClosed(id))
    .map((notice) => (
      <Notice
        key={notice.id}
        tone={['waiting', 'heldElsewhere', 'changed'].includes(notice.kind) ? 'warn' : 'loss'}
        className="flex items-start gap-3"
      >
        <div className="min-w-0 flex-1">
          <p className="font-medium">
            {t(`strategyNotices.${notice.kind}`, {
              strategy: notice.strategyName,
              symbols: listSymbols(notice.symbols),
              time: notice.at,
            })}
          </p>
          {notice.error && <BidiText>{translateCodedText(t, notice.error)}</BidiText>}
        </div>
        {notice.kind === 'heldElsewhere' && (
          <Button onClick={() => strategyMemory.leaveOtherAccounts(notice.strategyId)}>
            {t('strategyNotices.tradeHere')}
          </Button>
        )}
        {isOfPast(notice) && (
          <IconButton
            size="small"
            label={t('strategyApprovals.close')}
            onClick={() => closedCards.close(notice.id)}
          >
            <X size={14} />
          </IconButton>
        )}
      </Notice>
    ));
}
