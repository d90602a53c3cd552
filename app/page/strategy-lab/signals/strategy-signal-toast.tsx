import { ArrowDownRight, ArrowUpRight, Check, Clock, Radio, X } from 'lucide-react';
import type { MouseEvent } from 'react';
import type { StrategySignal } from '../../../shared/python-strategy-signals';
import { absentFigure, formatAge, isFigure } from '../../foundation/format';
import { translateStarter, useI18n } from '../../foundation/i18n';
import { Badge, Button, classNames, IconButton } from '../../foundation/ui';
import { formatSignalAge, formatSignalCountdown, formatSignalPrice } from '../../trading';
import { StatCell } from '../common/stat-cell';

const HOUR_MS = 3_600_000;

function Countdown({ leftMs }: { leftMs: number }) {
  const { t } = useI18n();
  // Those on daily bars last until the close.
  const time = leftMs < HOUR_MS ? formatSignalCountdown(leftMs) : formatAge(leftMs);
  const seconds = Math.floor(leftMs / 1000);
  const color = seconds <= 20 ? 'text-loss' : seconds <= 60 ? 'text-warn' : 'text-muted';
  return (
    <span
      role="timer"
      aria-live="off"
      title={t('strategySignals.expiresIn', { time })}
      className={classNames('figure flex items-center gap-1 text-sm', color)}
    >
      <Clock size={12} aria-hidden />
      {time}
    </span>
  );
}

/**
 * Ignores the second half of a double click, which would hit the next card after this one is gone.
 */
const onSingleClick = (act: () => void) => (event: MouseEvent) => {
  if (event.detail <= 1) act();
};

interface StrategySignalToastProps {
  signal: StrategySignal;
  /** The first card has the stack's header. */
  isFirst: boolean;
  pendingCount: number;
  now: number;
  onApprove: () => void;
  onDismiss: () => void;
}

export function StrategySignalToast({
  signal,
  isFirst,
  pendingCount,
  now,
  onApprove,
  onDismiss,
}: StrategySignalToastProps) {
  const { t } = useI18n();
  const { symbol, side, kind, strategyName, price, stopLoss, reason, expiresAt } = signal;
  const isBuy = side === 'buy';
  const isEntry = kind === 'entry';
  const isNew = now - Date.parse(signal.createdAt) < 60_000;
  const Arrow = isBuy ? ArrowUpRight : ArrowDownRight;
  const color = isBuy ? 'text-gain' : 'text-loss';

  const controls = (
    <div className="ms-auto flex items-center gap-1.5">
      {expiresAt && <Countdown leftMs={Date.parse(expiresAt) - now} />}
      <IconButton size="small" label={t('common.dismiss')} onClick={onSingleClick(onDismiss)}>
        <X size={14} />
      </IconButton>
    </div>
  );

  return (
    <article
      aria-label={symbol ?? undefined}
      className={classNames(
        'flex flex-col gap-2 rounded-md border bg-float p-3 inset-shadow-[0_0_24px] transition-opacity duration-200 starting:opacity-0',
        isBuy ? 'border-gain/40 inset-shadow-gain/8' : 'border-loss/40 inset-shadow-loss/8',
      )}
    >
      {isFirst && (
        <header className="flex items-center gap-1.5 border-b border-line pb-2">
          <Radio size={14} aria-hidden className="text-accent" />
          <h2 className="text-sm font-semibold">{t('strategySignals.title')}</h2>
          <Badge>{t('strategySignals.pending', { count: pendingCount })}</Badge>
          {controls}
        </header>
      )}
      <div>
        <div className="flex items-center gap-2">
          <Arrow size={18} aria-hidden className={color} />
          <span className="figure text-lg font-semibold">{symbol}</span>
          <span className={classNames('font-semibold', color)}>
            {side && t(`tradingOrders.side.${side}`)}
          </span>
          {!isFirst && controls}
        </div>
        <p className="truncate text-sm text-muted">
          {t(`strategySignals.${kind}`)}
          {strategyName && (
            <>
              {' '}
              · <bdi>{translateStarter(t, strategyName)}</bdi>
            </>
          )}{' '}
          · <bdi>{isNew ? t('strategySignals.now') : formatSignalAge(signal.createdAt, now)}</bdi>
        </p>
      </div>
      <dl className="grid grid-cols-[auto_1fr_1fr] gap-1.5">
        <StatCell
          label={t('strategySignals.qty')}
          value={String(signal.quantity ?? absentFigure)}
        />
        <StatCell label={t('strategySignals.price')} value={formatSignalPrice(price)} />
        <StatCell
          label={t(isEntry ? 'strategySignals.target' : 'strategySignals.exitAt')}
          value={formatSignalPrice(isEntry ? signal.takeProfit : price)}
        />
      </dl>
      {isEntry && isFigure(stopLoss) && (
        <p className="text-sm text-soft">
          {t('strategySignals.stop')}:{' '}
          <span className="figure text-ink">{formatSignalPrice(stopLoss)}</span>
        </p>
      )}
      {reason && (
        <p className="line-clamp-3 px-0.5 text-sm break-words text-soft italic">
          <bdi>“{reason}”</bdi>
        </p>
      )}
      <div className="flex gap-2">
        <Button
          tone="primary"
          className="flex-1"
          icon={<Check size={14} />}
          onClick={onSingleClick(onApprove)}
        >
          {t('strategySignals.reviewOrder')}
        </Button>
        <Button onClick={onSingleClick(onDismiss)}>{t('common.dismiss')}</Button>
      </div>
      <p className="text-xs text-muted">
        {t('strategySignals.reviewOrderHintIntro')}{' '}
        <strong className="font-medium text-soft">
          {t('strategySignals.reviewOrderHintSafety')}
        </strong>
      </p>
    </article>
  );
}
