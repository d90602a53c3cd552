import type { BrokerOrder } from '../../../shared/broker-records';
import { useI18n } from '../../foundation/i18n';
import { Badge } from '../../foundation/ui';

/** The side of an order, and whether it is an exit. */
export function OrderBadges({ action, role }: Pick<BrokerOrder, 'action' | 'role'>) {
  const { t } = useI18n();
  return (
    <>
      <Badge tone={action === 'BUY' ? 'gain' : 'loss'}>
        {t(action === 'BUY' ? 'portfolio.action.buy' : 'portfolio.action.sell')}
      </Badge>
      {role === 'take-profit' && <Badge tone="violet">TP</Badge>}
      {role === 'stop-loss' && <Badge tone="loss">SL</Badge>}
    </>
  );
}
