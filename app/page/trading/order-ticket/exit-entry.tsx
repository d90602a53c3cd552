import { useRef } from 'react';
import { flushSync } from 'react-dom';
import { useI18n } from '../../foundation/i18n';
import { NumberField, Switch } from '../../foundation/ui';
import { formatOrderPrice } from '../order-prices';
import { useExplainer } from './explainer';
import type { ExitEntry } from './ticket';
import type { OrderTicket } from './use-order-ticket';

const texts = {
  stopLoss: { switchLabel: 'tradingOrders.enableSl', price: 'tradingOrders.stopTrigger' },
  takeProfit: { switchLabel: 'tradingOrders.enableTp', price: 'tradingOrders.target' },
} as const;

interface ExitEntryFieldsProps extends Pick<OrderTicket, 'ticket' | 'figures' | 'change'> {
  exit: keyof typeof texts;
}

/** One exit of an order: its switch, its distance in percent, and the resulting price. */
export function ExitEntryFields({ exit, ticket, figures, change }: ExitEntryFieldsProps) {
  const { t } = useI18n();
  const box = useRef<HTMLDivElement>(null);
  const title = t(`tradingOrders.${exit}Percent`);
  const explainer = useExplainer({
    question: t(`tradingOrders.${exit}InfoTitle`),
    heading: t(`tradingOrders.${exit}InfoHeading`),
    paragraphs: [t(`tradingOrders.${exit}InfoBody`), t(`tradingOrders.${exit}InfoExample`)],
  });
  const entry = ticket[exit];
  const price = figures[exit]?.price;
  const enter = (fields: Partial<ExitEntry>) => change({ [exit]: { ...entry, ...fields } });

  function toggle(isOn: boolean) {
    flushSync(() => enter({ isOn }));
    // In a low window, the new field would open behind the summary.
    box.current?.scrollIntoView({ block: 'nearest' });
  }
  return (
    <>
      <div ref={box} className="min-w-0 scroll-mb-64">
        <div className="mb-1 flex h-6 items-center justify-between text-sm font-medium text-soft">
          <span className="min-w-0 flex-1 truncate">{title}</span>
          {explainer.button}
        </div>
        <div className="flex h-8 items-center justify-between gap-1 rounded-sm border border-line bg-raised px-2">
          <Switch
            className="gap-2!"
            checked={entry.isOn}
            onChange={toggle}
            label={
              <>
                <span aria-hidden className="text-sm">
                  {t(texts[exit].switchLabel)}
                </span>
                <span className="sr-only">{t(`tradingOrders.${exit}ToggleLabel`)}</span>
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
              onChange={(percent) => enter({ percent })}
            />
            <p className="mt-1 h-4.5 text-sm text-muted">
              {price !== undefined && (
                <>
                  {t(texts[exit].price)}:{' '}
                  <span className="figure text-ink">{formatOrderPrice(price)}</span>
                </>
              )}
            </p>
          </>
        )}
      </div>
      {/* Below both exits, which share a line. */}
      {explainer.words && <div className="order-1 col-span-2">{explainer.words}</div>}
    </>
  );
}
