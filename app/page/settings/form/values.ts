/** The form's values. A stored secret is shown, and sent back, as the server's mask. */
import type { SettingField } from '../../../shared/settings';
import type { SettingValues } from '../types';

export const readValues = (fields: readonly SettingField[]): SettingValues =>
  Object.fromEntries(fields.map(({ key, value }) => [key, value]));

export const isEdited = ({ key, value }: SettingField, values: SettingValues): boolean =>
  (values[key] ?? '') !== value;
