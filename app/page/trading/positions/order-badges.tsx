import type { OrderAction, OrderRole } from '../../../shared/broker-records';
import { useI18n } from '../../foundation/i18n';
import { Badge } from '../../foundation/ui';

export function ActionBadge({ action }: { action: OrderAction }) {
  const { t } = useI18n();
  const isBuy = action === 'BUY';
  return (
    <Badge tone={isBuy ? 'gain' : 'loss'}>
      {t(isBuy ? 'portfolio.action.buy' : 'portfolio.action.sell')}
    </Badge>
  );
}

const exits = {
  parent: null,
  'take-profit': { text: 'TP', tone: 'violet' },
  'stop-loss': { text: 'SL', tone: 'loss' },
} as const;

export function ExitBadge({ role }: { role: OrderRole }) {
  const exit = exits[role];
  return exit && <Badge tone={exit.tone}>{exit.text}</Badge>;
}
