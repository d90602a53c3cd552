/*
 * Renders one toggle button for each entry of BROKER_IDS and reports clicks through `onChange`,
 * keeping no selection of its own. The parent passes the choice back as `selected`, and `isSaved`
 * tells whether orders already follow it. Those two drive the highlight, the notice and the check
 * mark, while each badge depends on `providers` alone.
 */
import { Check, Plug } from 'lucide-react';
import { BROKER_IDS, type BrokerId } from '../../../shared/broker-records';
import type { SettingField } from '../../../shared/settings';
import { BrokerMark } from '../../foundation/brand/broker-mark';
import { useI18n } from '../../foundation/i18n';
import { classNames, Notice } from '../../foundation/ui';
import type { BrokerStatuses } from '../types';
import { GroupHeading } from '../view/group-heading';
import { BrokerStatusBadge } from './status-badge';

interface BrokerPickerProps {
  field: SettingField;
  /**
   * May be an unsaved choice, so it can differ from the broker whose badge says active.
   */
  selected: BrokerId;
  /** False while orders still go to the account that was chosen before. */
  isSaved: boolean;
  /**
   * A broker without an entry gets the badge for a status still being checked.
   */
  providers: BrokerStatuses;
  /**
   * Called on every click, even on the button that is already selected.
   */
  onChange: (broker: BrokerId) => void;
}

/** The badges show which broker is active. */
export function BrokerPicker({ field, selected, isSaved, providers, onChange }: BrokerPickerProps) {
  const { t } = useI18n();
  // Used for the selected button only. If 'ib' is saved and 'alpaca' is picked, the Alpaca button
  // gets the warn colors and no check mark until the choice is saved.
  const selectedClasses = isSaved ? 'border-accent/60 bg-accent/8' : 'border-warn/60 bg-warn/8';
  return (
    <div role="group" aria-label={field.label} className="space-y-3 px-5 py-4">
      <GroupHeading icon={<Plug size={16} />} title={field.label} description={field.description}>
        {!isSaved && <Notice tone="warn">{t('settings.accountNotSaved')}</Notice>}
      </GroupHeading>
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
                ? selectedClasses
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
            {broker === selected && isSaved && <Check size={14} className="shrink-0 text-accent" />}
          </button>
        ))}
      </div>
    </div>
  );
}
