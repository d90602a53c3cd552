/*
 * Shows a refused order as a static card with its name, badges, quantity and, if there is one, the
 * reason for the refusal.
 */
import type { RefusedOrder } from '../../../shared/broker-records';
import { instrumentName } from '../../../shared/instruments';
import { BidiText, useI18n } from '../../foundation/i18n';
import { Badge } from '../../foundation/ui';
import { quantityTextOf } from '../quantity-text';
import { OrderBadges } from './order-badges';

/** One of today's orders that the broker accepted and later rejected. */
export function RefusedOrderCard({ order }: { order: RefusedOrder }) {
  const { t } = useI18n();
  const { quantity, reason } = order;
  // A null or empty reason leaves out the last line altogether. The quantity is printed as it
  // stands, without taking an absolute value as the position card does. The order's fields are
  // spread into the badges, which therefore share its property names.
  return (
    <article className="rounded-sm border border-line bg-raised px-3 py-2">
      <div className="flex flex-wrap items-center gap-x-2">
        <span className="figure text-lg font-semibold">{instrumentName(order)}</span>
        <OrderBadges {...order} />
        <Badge tone="warn">{t('portfolio.rejected')}</Badge>
        <span className="ms-auto tabular-nums">
          {t(quantityTextOf(order), { count: quantity.toLocaleString('en-US') })}
        </span>
      </div>
      {reason && <BidiText className="mt-1 text-sm break-words text-soft">{reason}</BidiText>}
    </article>
  );
}
