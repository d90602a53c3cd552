import type { ChangeEvent } from 'react';
import { SECRET_VALUE_MASK, type SettingField } from '../../../shared/settings';
import { useI18n } from '../../foundation/i18n';
import { Badge, classNames, controlClasses } from '../../foundation/ui';
import { isEdited } from '../form/values';

interface ControlProps {
  field: SettingField;
  value: string;
  onChange: (text: string) => void;
}

const labelOf = ({ valueLabels }: SettingField, value: string) => valueLabels?.[value] || value;

function Control({ field, value, onChange }: ControlProps) {
  const { t } = useI18n();
  const { key, type, options = [] } = field;
  const control = {
    id: key,
    value,
    'aria-describedby': `${key}-description`,
    // Typing replaces the mask of a stored secret, wherever the cursor is.
    onChange: ({ target: { value } }: ChangeEvent<{ value: string }>) =>
      onChange(type === 'password' ? value.replaceAll(SECRET_VALUE_MASK[0]!, '') : value),
  };

  if (type === 'select') {
    // A value that isn't in the catalog, such as a manually edited one, must stay visible.
    const offered = !value || options.includes(value) ? options : [value, ...options];
    return (
      <select {...control} className={classNames(controlClasses, 'select')}>
        {!options.includes('') && <option value="">{t('common.useDefault')}</option>}
        {offered.map((option) => (
          <option key={option} value={option}>
            {labelOf(field, option)}
          </option>
        ))}
      </select>
    );
  }

  const text = {
    ...control,
    dir: 'ltr',
    spellCheck: false,
    placeholder: field.placeholder || field.defaultValue || t('common.useDefault'),
  };
  if (type === 'textarea') {
    const className = classNames(controlClasses, 'block min-h-30 resize-y py-1.5 font-mono');
    return <textarea {...text} rows={5} className={className} />;
  }
  return (
    <input
      {...text}
      // A number input reports "4002e" as empty, which would remove the setting. A text input sends
      // it to the server, which rejects it.
      type={type === 'password' ? 'password' : 'text'}
      inputMode={type === 'number' ? 'decimal' : undefined}
      autoComplete={type === 'password' ? 'new-password' : 'off'}
      className={classNames(controlClasses, type !== 'string' && 'font-mono')}
    />
  );
}

/** One setting in a row: label, description and control. `highlight` marks a search match. */
export function SettingsField({ highlight, ...props }: ControlProps & { highlight: boolean }) {
  const { t } = useI18n();
  const { field, value } = props;
  const usesDefault = !value && field.defaultValue !== '';
  return (
    <div
      className={classNames(
        'grid grid-cols-[3fr_4fr_4fr] items-start gap-5 border-t border-line px-5 py-3 *:min-w-0',
        highlight && 'bg-warn/5',
      )}
    >
      <div className="flex flex-wrap items-center gap-x-2 gap-y-1 pt-1.5">
        <label htmlFor={field.key} className="font-medium">
          {field.label}
        </label>
        {value && isEdited(field, { [field.key]: value }) && (
          <Badge tone="violet">{t('common.edited')}</Badge>
        )}
        {usesDefault && <Badge tone="closed">{t('common.default')}</Badge>}
      </div>
      <p id={`${field.key}-description`} className="pt-1.5 text-sm text-muted">
        {field.description}
      </p>
      <div className="space-y-1.5">
        <Control {...props} />
        {usesDefault && (
          <p className="text-xs text-muted">
            <span className="inline-block rtl:-scale-x-100">↳</span>{' '}
            <bdi>{labelOf(field, field.defaultValue)}</bdi>
          </p>
        )}
        {field.type === 'password' && field.isSaved && (
          <p className={classNames('text-xs', value.trim() ? 'text-accent' : 'text-warn')}>
            {t(value.trim() ? 'settings.secretSaved' : 'settings.secretRemoved')}
          </p>
        )}
      </div>
    </div>
  );
}
