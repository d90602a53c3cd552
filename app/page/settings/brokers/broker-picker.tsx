import { Check, Plug } from 'lucide-react';
import { BROKER_IDS, type BrokerId } from '../../../shared/broker-records';
import type { SettingField } from '../../../shared/settings';
import { BrokerMark } from '../../foundation/brand/broker-mark';
import { classNames } from '../../foundation/ui';
import type { BrokerStatuses } from '../types';
import { GroupHeading } from '../view/group-heading';
import { BrokerStatusBadge } from './status-badge';

export function normalizeBrokerChoice(value?: string, definition?: SettingField): BrokerId {
  const choice = value || definition?.defaultValue;
  return BROKER_IDS.find((id) => id === choice) ?? 'ib';
}

interface BrokerPickerProps {
  field: SettingField;
  selected: BrokerId;
  providers: BrokerStatuses;
  onChange: (broker: BrokerId) => void;
}

/** The selection is an unsaved edit; the badges show which broker is active. */
export function BrokerPicker({ field, selected, providers, onChange }: BrokerPickerProps) {
  return (
    <div role="group" aria-label={field.label} className="space-y-3 px-5 py-4">
      <GroupHeading icon={<Plug size={16} />} title={field.label} description={field.description} />
      <div className="grid grid-cols-[repeat(auto-fit,minmax(190px,1fr))] gap-3">
        {BROKER_IDS.map((broker) => (
          <button
            key={broker}
            type="button"
            aria-pressed={broker === selected}
            onClick={() => onChange(broker)}
            className={classNames(
              'flex items-center gap-3 rounded-md border p-3 text-start transition-colors',
              broker === selected
                ? 'border-accent/60 bg-accent/8'
                : 'border-line-strong bg-page hover:border-white/20',
            )}
          >
            <span aria-hidden>
              <BrokerMark broker={broker} size={32} />
            </span>
            <span className="min-w-0 flex-1 space-y-1">
              <span className="block font-semibold">{field.valueLabels?.[broker]}</span>
              <BrokerStatusBadge status={providers[broker]} />
            </span>
            {broker === selected && <Check size={14} className="shrink-0 text-accent" />}
          </button>
        ))}
      </div>
    </div>
  );
}
