/** The form's values. A stored secret is the server's mask. */
import type { SettingField } from '../../../shared/settings';
import type { SettingValues } from '../types';

export const readValues = (fields: readonly SettingField[]): SettingValues =>
  Object.fromEntries(fields.map(({ key, value }) => [key, value]));

export const isEdited = ({ key, value }: SettingField, values: SettingValues): boolean =>
  (values[key] ?? '') !== value;

/**
 * A save replaces all settings, so all are sent, except unchanged secrets: without a keychain, the
 * server couldn't save.
 */
export function valuesToSave(fields: readonly SettingField[], values: SettingValues) {
  const sent = fields.filter((field) => field.type !== 'password' || isEdited(field, values));
  return Object.fromEntries(sent.map(({ key }) => [key, values[key] ?? '']));
}
