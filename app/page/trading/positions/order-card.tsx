import { useState } from 'react';
import type { AccountName, BrokerOrder } from '../../../shared/broker-records';
import { instrumentListing, instrumentName } from '../../../shared/instruments';
import { toMilliseconds } from '../../../shared/value-readers';
import { cancelOrder, orderErrorText } from '../../foundation/api';
import { formatMoment, formatMoney } from '../../foundation/format';
import { localeForLanguage, translateCodedText, useI18n } from '../../foundation/i18n';
import { createLogger } from '../../foundation/logger';
import { Button, classNames } from '../../foundation/ui';
import { writeOrderId } from '../order-id';
import { formatOrderPrice } from '../order-prices';
import { writeOrderStatus } from '../order-labels';
import { quantityTextOf } from '../quantity-text';
import { movablePriceOf } from '../working-orders';
import { CardFigure } from './card-figure';
import { OrderBadges } from './order-badges';

const logger = createLogger('OpenPositionsPanel');

const waiting = ['submitted', 'presubmitted', 'new', 'accepted', 'held', 'partiallyfilled'];

const colourOf = (status: string) =>
  waiting.includes(status.toLowerCase()) ? 'text-info' : 'text-warn';

interface OpenOrderCardProps {
  order: BrokerOrder;
  /** Where the order works. */
  account: AccountName | undefined;
  /** Open exits that are cancelled together with the order. */
  hasExits: boolean;
  /** The bracket's other exit, if the broker cancels it too. */
  twin: BrokerOrder | undefined;
  isSelected: boolean;
  onSelect: () => void;
  onEdit?: (() => void) | null;
  onCancelled: () => void;
}

export function OpenOrderCard({
  order,
  account,
  hasExits,
  twin,
  isSelected,
  onSelect,
  onEdit,
  onCancelled,
}: OpenOrderCardProps) {
  const { t, language } = useI18n();
  const [isCancelling, setIsCancelling] = useState(false);
  const { orderId, orderType, totalQuantity, status, filled, instrument } = order;
  const { notional, lmtPrice, auxPrice, avgFillPrice } = order;
  const orderedAt = toMilliseconds(order.orderTime);
  const symbol = instrumentName(order);
  const formatPrice = (price: number) => formatOrderPrice(price, instrument?.currency);

  const describeExit = (exit: BrokerOrder) =>
    t(exit.role === 'stop-loss' ? 'portfolio.stopLossAt' : 'portfolio.takeProfitAt', {
      price: formatPrice(movablePriceOf(exit)),
    });

  async function cancel() {
    const id = writeOrderId(orderId);
    const question = twin
      ? t('portfolio.confirmCancelBoth', {
          symbol,
          first: describeExit(order),
          second: describeExit(twin),
        })
      : t('portfolio.confirmCancel', { id, symbol });
    const cancelsExits = hasExits && filled > 0;
    const warning = cancelsExits ? `\n\n${t('portfolio.confirmCancelPartlyFilled')}` : '';
    if (!window.confirm(question + warning)) return;
    setIsCancelling(true);
    try {
      await cancelOrder(orderId, account);
      onCancelled();
    } catch (error) {
      logger.error('Failed to cancel order:', error);
      const reason = orderErrorText(error, t('tradingOrders.unknownError'));
      window.alert(t('portfolio.cancelFailed', { reason: translateCodedText(t, reason) }));
    }
    setIsCancelling(false);
  }

  return (
    <article
      className={classNames(
        'rounded-sm border',
        isSelected ? 'border-info/40 bg-info/8' : 'border-line bg-raised',
      )}
    >
      <button
        type="button"
        disabled={instrument !== undefined}
        onClick={onSelect}
        className="flex w-full flex-wrap items-center gap-x-2 rounded-sm px-3 pt-2 pb-1.5 focus-visible:-outline-offset-2"
      >
        <span className="figure text-lg font-semibold">{symbol}</span>
        <OrderBadges {...order} />
        {instrument && (
          <span className="figure text-xs text-muted">{instrumentListing(instrument)}</span>
        )}
        <span className="ms-auto tabular-nums">
          {notional
            ? formatMoney(notional)
            : t(quantityTextOf(order), { count: totalQuantity.toLocaleString('en-US') })}
        </span>
      </button>
      <div className="grid grid-cols-2 gap-x-3 gap-y-1.5 px-3">
        <CardFigure title={t('portfolio.orderType')}>{orderType}</CardFigure>
        <CardFigure title={t('portfolio.status')}>
          <span className={colourOf(status)}>{writeOrderStatus(t, status)}</span>
        </CardFigure>
        {auxPrice ? (
          <CardFigure title={t('tradingOrders.stopTrigger')}>{formatPrice(auxPrice)}</CardFigure>
        ) : null}
        {lmtPrice ? (
          <CardFigure title={t('portfolio.limitPrice')}>{formatPrice(lmtPrice)}</CardFigure>
        ) : null}
        {orderedAt !== null && (
          <CardFigure title={t('portfolio.orderTime')}>
            {formatMoment(orderedAt, localeForLanguage(language))}
          </CardFigure>
        )}
        {filled > 0 && (
          <CardFigure wide title={t('portfolio.filled')}>
            {filled.toLocaleString('en-US')}
            {!notional && ` / ${totalQuantity.toLocaleString('en-US')}`}
            {avgFillPrice ? ` @ ${formatPrice(avgFillPrice)}` : null}
          </CardFigure>
        )}
      </div>
      <div className="flex gap-2 px-3 pt-2 pb-2.5">
        {onEdit && (
          <Button size="small" className="flex-1" disabled={isCancelling} onClick={onEdit}>
            {t('portfolio.edit')}
          </Button>
        )}
        <Button size="small" className="flex-1" busy={isCancelling} onClick={() => void cancel()}>
          {t(isCancelling ? 'portfolio.cancelling' : 'portfolio.cancel')}
        </Button>
      </div>
    </article>
  );
}
