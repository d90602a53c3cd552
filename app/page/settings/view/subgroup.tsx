/*
 * Draws one group of settings: a heading with an optional action button, a connection card for the
 * two broker groups, and then the group's fields. Values and broker statuses are read from the
 * form's store, and each change goes back through `editSetting`, whether it came from the card or
 * from a field. During a search the card is left out and the fields are highlighted instead.
 */
import { ExternalLink, RefreshCw } from 'lucide-react';
import { useTransition } from 'react';
import { useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { Button } from '../../foundation/ui';
import { BrokerConnectionCard } from '../brokers/connection-card';
import { refreshBrokerStatuses } from '../form/load-and-save';
import { editSetting, type SettingsForm } from '../form/store';
import { openXLogin, resetSimulationAccount } from '../form/subgroup-actions';
import type { SettingsSubgroup, SubgroupAction } from '../types';
import { GroupHeading } from './group-heading';
import { SettingsField } from './settings-field';

/**
 * Keyed by action name, so a subgroup carries just that name and the button looks up its handler,
 * icon and texts here. The labels are translation keys, which `t` turns into text.
 */
const actions = {
  xLogin: {
    run: openXLogin,
    icon: <ExternalLink size={14} />,
    label: 'settings.openXLogin',
    busyLabel: 'settings.waitingForLogin',
  },
  simReset: {
    run: resetSimulationAccount,
    icon: <RefreshCw size={14} />,
    label: 'settings.resetSimulation',
    busyLabel: 'common.resetting',
  },
} as const;

function ActionButton({ form, action }: { form: SettingsForm; action: SubgroupAction }) {
  const { t } = useI18n();
  const { run, icon, label, busyLabel } = actions[action];
  // The transition receives what `run` returns, so with an async handler `isBusy` holds until the
  // promise settles, and the label changes with it.
  const [isBusy, start] = useTransition();
  return (
    <Button icon={icon} busy={isBusy} onClick={() => start(() => run(form, t))}>
      {t(isBusy ? busyLabel : label)}
    </Button>
  );
}

interface SubgroupProps {
  form: SettingsForm;
  subgroup: SettingsSubgroup;
  isSearching: boolean;
}

export function Subgroup({ form, subgroup, isSearching }: SubgroupProps) {
  const { values, brokerStatuses } = useStore(form);
  const { id, label, description, action, fields } = subgroup;
  // The card passes its own key, while each field below binds `field.key`. A key without a value
  // is shown as an empty text, which keeps the input controlled.
  const edit = (key: string, text: string) => editSetting(form, key, text);
  return (
    <div role="group" aria-label={label}>
      <div className="space-y-3 px-5 py-4">
        <GroupHeading icon={<subgroup.icon size={16} />} title={label} description={description}>
          {action && <ActionButton form={form} action={action} />}
        </GroupHeading>
        {!isSearching && (id === 'ib' || id === 'alpaca') && (
          <BrokerConnectionCard
            broker={id}
            values={values}
            status={brokerStatuses[id]}
            onFieldChange={edit}
            onAfterTest={() => refreshBrokerStatuses(form)}
          />
        )}
      </div>
      {fields.map((field) => (
        <SettingsField
          key={field.key}
          field={field}
          value={values[field.key] ?? ''}
          highlight={isSearching}
          onChange={(text) => edit(field.key, text)}
        />
      ))}
    </div>
  );
}
