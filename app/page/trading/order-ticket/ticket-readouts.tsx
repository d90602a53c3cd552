import type { ReactNode } from 'react';
import { absentFigure, formatInteger, formatSignedPercent } from '../../foundation/format';
import { useI18n } from '../../foundation/i18n';
import { classNames } from '../../foundation/ui';
import { formatOrderSide } from '../order-labels';
import { formatOrderPrice, formatPriceMove } from '../order-prices';
import type { TicketFigures } from './order-figures';

function Readout({ title, value, note }: { title: string; value: ReactNode; note: ReactNode }) {
  return (
    <div className="min-w-0">
      <dt className="truncate text-xs text-muted">{title}</dt>
      <dd className="truncate text-lg font-semibold">{value}</dd>
      <dd className="truncate text-xs text-muted">{note}</dd>
    </div>
  );
}

export interface MarketReadout {
  lastPrice: number | null;
  /** Change since the previous close. */
  change: number | null;
  changePercent: number | null;
}

interface TicketReadoutsProps {
  market: MarketReadout;
  figures: TicketFigures;
  side: 'buy' | 'sell';
  outsideRth: boolean;
}

/** Shows the market price, the order and its size side by side. */
export function TicketReadouts({ market, figures, side, outsideRth }: TicketReadoutsProps) {
  const { t } = useI18n();
  const { lastPrice, change, changePercent } = market;
  const { quantity, notional, takeProfit } = figures;
  return (
    <dl className="grid grid-cols-[repeat(3,auto)] gap-2">
      <Readout
        title={t('tradingOrders.livePrice')}
        value={
          <span className="figure">
            {lastPrice === null ? absentFigure : formatOrderPrice(lastPrice)}
          </span>
        }
        note={
          change === null || changePercent === null ? (
            absentFigure
          ) : (
            <span className={classNames('figure', change < 0 ? 'text-loss' : 'text-gain')}>
              {formatPriceMove(change, lastPrice ?? 1)} ({formatSignedPercent(changePercent)})
            </span>
          )
        }
      />
      <Readout
        title={t('tradingOrders.ticket')}
        value={
          <span className={side === 'buy' ? 'text-gain' : 'text-loss'}>
            {formatOrderSide(t, side)}
          </span>
        }
        note={`${t('tradingOrders.session')} · ${t(outsideRth ? 'tradingOrders.outsideRth' : 'tradingOrders.rth')}`}
      />
      <Readout
        title={t('tradingOrders.estNotional')}
        value={
          <span className="figure">
            {notional > 0 ? `$${formatInteger(notional)}` : absentFigure}
          </span>
        }
        note={
          takeProfit && quantity > 0 ? (
            <span className="figure text-gain">TP +${formatInteger(takeProfit.amount)}</span>
          ) : (
            <>
              {t('tradingOrders.qty')}{' '}
              <span className="figure">
                {quantity > 0 ? quantity.toLocaleString('en-US') : absentFigure}
              </span>
            </>
          )
        }
      />
    </dl>
  );
}
