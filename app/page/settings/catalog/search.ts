/*
 * Searches settings by text and counts a category's fields: in total, edited, and matching the
 * query.
 */
import type { SettingField } from '../../../shared/settings';
import { isEdited } from '../form/values';
import type { FieldCounts, SettingsCategory, SettingValues } from '../types';

/**
 * Looks for the whole query as one piece of the joined text, ignoring case, so two words match
 * only if they stand next to each other. A blank query matches every field.
 */
export function settingFieldMatches(field: SettingField, query: string): boolean {
  const { label, description, key, section, placeholder = '', options = [], valueLabels } = field;
  return [label, description, key, section, placeholder, ...options]
    .concat(Object.values(valueLabels ?? {}))
    .join(' ')
    .toLowerCase()
    .includes(query.trim().toLowerCase());
}

export function countFields(
  { subgroups }: SettingsCategory,
  values: SettingValues,
  query: string,
): FieldCounts {
  const fields = subgroups.flatMap((subgroup) => subgroup.fields);
  // `matches` is null without a query, which keeps "not searching" apart from 0 hits.
  return {
    total: fields.length,
    edited: fields.filter((field) => isEdited(field, values)).length,
    matches: query ? fields.filter((field) => settingFieldMatches(field, query)).length : null,
  };
}
