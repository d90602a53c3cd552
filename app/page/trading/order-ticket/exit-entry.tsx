import { useRef, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { useI18n } from '../../foundation/i18n';
import { NumberField, Switch } from '../../foundation/ui';
import { formatOrderPrice } from '../order-prices';
import type { ExitEntry, ExitFigures } from './order-logic';

interface ExitEntryFieldsProps {
  title: string;
  /** The switch's label, and its name for screen readers. */
  switchLabel: string;
  switchName: string;
  priceLabel: string;
  explainerButton: ReactNode;
  entry: ExitEntry;
  figures: ExitFigures | null;
  onChange: (entry: ExitEntry) => void;
}

/** One exit of an order: its switch, its distance in percent, and the resulting price. */
export function ExitEntryFields({
  title,
  switchLabel,
  switchName,
  priceLabel,
  explainerButton,
  entry,
  figures,
  onChange,
}: ExitEntryFieldsProps) {
  const { t } = useI18n();
  const box = useRef<HTMLDivElement>(null);

  function toggle(isOn: boolean) {
    flushSync(() => onChange({ ...entry, isOn }));
    // In a low window, the new field would open behind the summary.
    box.current?.scrollIntoView({ block: 'nearest' });
  }
  return (
    <div ref={box} className="min-w-0 scroll-mb-64">
      <div className="mb-1 flex h-6 items-center justify-between text-sm font-medium text-soft">
        <span className="min-w-0 flex-1 truncate">{title}</span>
        {explainerButton}
      </div>
      <div className="flex h-8 items-center justify-between gap-1 rounded-sm border border-line bg-raised px-2">
        <Switch
          className="gap-2!"
          checked={entry.isOn}
          onChange={toggle}
          label={
            <>
              <span aria-hidden className="text-sm">
                {switchLabel}
              </span>
              <span className="sr-only">{switchName}</span>
            </>
          }
        />
        <span aria-hidden className="text-xs text-muted">
          {t(entry.isOn ? 'tradingOrders.on' : 'tradingOrders.off')}
        </span>
      </div>
      {entry.isOn && (
        <>
          <NumberField
            className="mt-1.5"
            label={title}
            labelHidden
            min={0}
            step={0.01}
            placeholder={t('tradingOrders.percentPlaceholder')}
            value={entry.percent}
            onChange={(percent) => onChange({ ...entry, percent })}
          />
          <p className="mt-1 h-4.5 text-sm text-muted">
            {figures && (
              <>
                {priceLabel}:{' '}
                <span className="figure text-ink">{formatOrderPrice(figures.price)}</span>
              </>
            )}
          </p>
        </>
      )}
    </div>
  );
}
