import { ChartPie, List, Plus, X } from 'lucide-react';
import { useI18n } from '../../foundation/i18n';
import { classNames } from '../../foundation/ui';
import { onboardingPreviewData } from './preview-data';

export function PreviewWatchlist() {
  const { t } = useI18n();
  return (
    <div className="flex w-[226px] shrink-0 flex-col border-r border-line text-sm max-[760px]:hidden">
      <div className="flex h-9 shrink-0 gap-4 border-b border-line px-3">
        <span className="flex items-center gap-1.5 border-b-2 border-accent font-medium">
          <List size={13} />
          {t('onboarding.ready.preview.watchList')}
        </span>
        <span className="flex items-center gap-1.5 text-muted">
          <ChartPie size={13} />
          {t('onboarding.ready.preview.portfolio')}
        </span>
      </div>
      <div className="flex gap-1.5 p-2">
        <span className="lang-text flex-1 rounded-xs border border-line-strong px-2 py-0.5 text-muted">
          {t('onboarding.ready.preview.addSymbol')}
        </span>
        <span className="grid size-6 place-items-center rounded-xs bg-accent text-on-accent">
          <Plus size={14} />
        </span>
      </div>
      {onboardingPreviewData.rows.map(({ symbol, price, change, isUp }) => (
        <div
          key={symbol}
          className={classNames(
            'flex max-h-14 flex-1 items-center gap-2 border-t border-line px-3',
            isUp ? 'text-gain' : 'text-loss',
          )}
        >
          <span className="size-1.5 rounded-full bg-current" />
          <span className="flex-1 font-semibold text-ink">{symbol}</span>
          <span className="figure flex flex-col items-end">
            <span className="text-ink">{price}</span>
            <span className="text-xs">{change}</span>
          </span>
          <X size={11} className="text-dim" />
        </div>
      ))}
    </div>
  );
}
