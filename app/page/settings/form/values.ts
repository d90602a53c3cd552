/** The form's values. A secret's value is only what the user has typed since the last save. */
import type { SettingField } from '../../../shared/settings';
import type { SettingValues } from '../types';

/** The server sends a mask instead of a stored secret. */
const savedValue = ({ type, value }: SettingField): string => (type === 'password' ? '' : value);

export function readValues(fields: readonly SettingField[]): SettingValues {
  return Object.fromEntries(fields.map((field) => [field.key, savedValue(field)]));
}

const isUntouchedSecret = ({ type, key }: SettingField, values: SettingValues) =>
  type === 'password' && !values[key]?.trim();

export function isEdited(field: SettingField, values: SettingValues): boolean {
  return !isUntouchedSecret(field, values) && (values[field.key] ?? '') !== savedValue(field);
}

/** A save replaces all settings, so all are sent, except blank secrets, which would be removed. */
export function valuesToSave(fields: readonly SettingField[], values: SettingValues) {
  const sent = fields.filter((field) => !isUntouchedSecret(field, values));
  return Object.fromEntries(sent.map(({ key }) => [key, values[key] ?? '']));
}
