import { ShieldCheck } from 'lucide-react';
import type { BrokerId } from '../../../shared/broker-records';
import { brokerTraits } from '../../../shared/broker-traits';
import { BrokerMark } from '../../foundation/brand/broker-mark';
import { useI18n } from '../../foundation/i18n';
import { Badge } from '../../foundation/ui';
import { choiceCardClasses, RadioDot } from '../frame/choice-card';

interface BrokerCardProps {
  broker: BrokerId;
  isSelected: boolean;
  onSelect: () => void;
}

export function BrokerCard({ broker, isSelected, onSelect }: BrokerCardProps) {
  const { t } = useI18n();
  const texts = `onboarding.trading.brokers.${broker}` as const;
  return (
    <button
      type="button"
      aria-pressed={isSelected}
      onClick={onSelect}
      className={choiceCardClasses(isSelected)}
    >
      <RadioDot isChosen={isSelected} />
      <span aria-hidden>
        <BrokerMark broker={broker} size={56} />
      </span>
      <span className="text-xl font-semibold">{t(`${texts}.name`)}</span>
      <span className="-mt-1 flex h-5">
        {brokerTraits[broker].hasModeToggle && (
          <Badge tone="info">{t('onboarding.trading.pillPaperLive')}</Badge>
        )}
      </span>
      <span className="flex-1 text-soft">{t(`${texts}.desc`)}</span>
      <span className="flex w-full items-center gap-2.5 rounded-sm border border-line bg-white/3 px-3 py-2 text-start">
        <ShieldCheck size={18} strokeWidth={1.5} className="shrink-0 text-accent" />
        <span className="flex flex-col">
          <span className="text-sm font-medium">{t(`${texts}.chipTitle`)}</span>
          <span className="text-xs text-muted">{t(`${texts}.chipBody`)}</span>
        </span>
      </span>
    </button>
  );
}
