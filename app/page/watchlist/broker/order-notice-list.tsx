import { X } from 'lucide-react';
import { BidiText, detectTextDirection, useI18n } from '../../foundation/i18n';
import { Button, IconButton, Notice } from '../../foundation/ui';
import { formatOrderPrice } from '../../trading';
import { useDesk } from '../desk/desk';
import { suggestOrder } from '../panels/workspace-actions';
import { countText, type NoticeText } from './order-notices';
import { closeNotice, useOrderNotices } from './use-order-notices';

/** Lists the orders that are gone. A click fills the ticket. */
function EarlierOrders({ orders = [] }: Pick<NoticeText, 'orders'>) {
  const desk = useDesk();
  const { t } = useI18n();
  if (orders.length === 0) return null;
  return (
    <div className="mt-1.5 flex flex-wrap items-center gap-1.5">
      {t('portfolio.refused.fillTicket')}
      {orders.map((order) => {
        const { symbol, quantity, limitPrice, stopPrice } = order;
        const price = formatOrderPrice((stopPrice ?? limitPrice)!);
        const label = `${symbol} ${countText(quantity)} @ ${price}`;
        return (
          <Button
            key={label}
            size="small"
            className="figure"
            onClick={() => suggestOrder(desk, order)}
          >
            {label}
          </Button>
        );
      })}
    </div>
  );
}

/** Shows what the user has to know about orders and exits. */
export function OrderNoticeList() {
  const desk = useDesk();
  const { t } = useI18n();
  return useOrderNotices(desk).map((notice) => (
    <Notice
      key={notice.id}
      tone={notice.isQuiet ? 'neutral' : 'loss'}
      className="flex items-start gap-3"
    >
      <div className="min-w-0 flex-1">
        <BidiText className="font-medium">{notice.title}</BidiText>
        <p dir={detectTextDirection(notice.reason)}>{notice.reason}</p>
        <EarlierOrders orders={notice.orders} />
      </div>
      <IconButton
        size="small"
        label={t('common.dismiss')}
        onClick={() => closeNotice(desk, notice)}
      >
        <X size={14} />
      </IconButton>
    </Notice>
  ));
}
