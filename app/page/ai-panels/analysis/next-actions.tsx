import { BellPlus, ClipboardPen, FlaskConical, ListPlus, MessageSquareText } from 'lucide-react';
import { useI18n } from '../../foundation/i18n';
import { Button, toneText } from '../../foundation/ui';

const actions = [
  { id: 'prepare_trade', label: 'prepareTrade', Icon: ClipboardPen, tone: 'info' },
  { id: 'build_strategy', label: 'buildStrategy', Icon: FlaskConical, tone: 'accent' },
  { id: 'add_alert', label: 'addAlert', Icon: BellPlus, tone: 'caution' },
  { id: 'explain_further', label: 'explainFurther', Icon: MessageSquareText, tone: 'violet' },
  { id: 'add_to_watchlist', label: 'addToWatchlist', Icon: ListPlus, tone: 'info' },
] as const;

export type StockAnalysisAction = (typeof actions)[number]['id'];

interface NextActionsProps {
  /** False when the analysis says to wait. */
  hasTrade: boolean;
  onAction: (action: StockAnalysisAction) => void;
}

export function NextActions({ hasTrade, onAction }: NextActionsProps) {
  const { t } = useI18n();
  return (
    <div className="flex flex-1 flex-wrap items-center gap-2">
      <span className="me-auto text-sm text-muted">{t('stockAnalysis.section.nextActions')}</span>
      {actions.map(({ id, label, Icon, tone }) => {
        const disabled = id === 'prepare_trade' && !hasTrade;
        return (
          <Button
            key={id}
            disabled={disabled}
            icon={<Icon size={14} className={toneText[disabled ? 'neutral' : tone]} />}
            onClick={() => onAction(id)}
          >
            {t(`stockAnalysis.actions.${label}`)}
          </Button>
        );
      })}
    </div>
  );
}
