/** Converts the server's fields to the displayed ones: translated, with the agents' models. */
import type { AiProviderConfigPayload } from '../../../shared/ai-providers';
import type { SettingField } from '../../../shared/settings';
import { isTextKey, type Translate } from '../../foundation/i18n';
import { hiddenSettingKeys, modelSettingAgent } from '../config';

/**
 * Builds a candidate key without checking that a text exists for it; settingValueLabel does that.
 * The checks on the setting come before those on the value, so a broker or trading mode never gets
 * a general text.
 */
function valueTextKey({ key }: SettingField, value: string) {
  if (key === 'BROKER_PROFILE') return `settings.value.broker.${value}` as const;
  if (key === 'ALPACA_TRADING_MODE') return `settings.value.trading.${value}` as const;
  if (value === 'true' || value === 'false') return `settings.value.boolean.${value}` as const;
  if (value === 'auto') return 'settings.value.auto';
  // Every remaining value is tried as an effort: 'high' gives 'settings.value.effort.high', and an
  // empty one ends in 'default'.
  return `settings.value.effort.${value || 'default'}` as const;
}

/**
 * Tries the translation, then the server's label, then the raw value. Only an empty value without
 * any label reaches the common default text.
 */
function settingValueLabel(field: SettingField, value: string, t: Translate): string {
  const key = valueTextKey(field, value);
  return isTextKey(key) ? t(key) : field.valueLabels?.[value] || value || t('common.useDefault');
}

function localizeSettingField(field: SettingField, t: Translate): SettingField {
  // The server's own text stays if there is no translation, so a new setting is still readable.
  const localize = (part: 'label' | 'description') => {
    const key = `settings.field.${field.key}.${part}` as const;
    return isTextKey(key) ? t(key) : field[part];
  };
  // A value may occur in both sources; building the object below merges the duplicates.
  const values = [...Object.keys(field.valueLabels ?? {}), ...(field.options ?? [])];
  return {
    ...field,
    label: localize('label'),
    description: localize('description'),
    valueLabels: Object.fromEntries(
      values.map((value) => [value, settingValueLabel(field, value, t)]),
    ),
  };
}

/** The default and the saved model always come first, even if the catalog lacks them. */
function applyModelCatalog(
  field: SettingField,
  config: AiProviderConfigPayload | null,
): SettingField {
  const agent = modelSettingAgent[field.key];
  // Empty for settings that aren't models, and also while the catalog isn't loaded or lists none.
  // The field then keeps its own type and options.
  const models = (agent && config?.providers[agent].models) ?? [];
  if (models.length === 0) return field;
  const listed = models.map(({ id }) => id);
  // Keeps a saved model selectable after it left the catalog. With default 'a', saved 'b' and
  // catalog 'a', 'c', only 'b' is unlisted, and the options become 'b', 'a', 'c'. Empty ids are
  // dropped.
  const unlisted = [field.defaultValue, field.value].filter((id) => id && !listed.includes(id));
  return {
    ...field,
    type: 'select',
    options: [...new Set([...unlisted, ...listed])],
    valueLabels: {
      ...field.valueLabels,
      ...Object.fromEntries(models.map(({ id, label }) => [id, label || id])),
    },
  };
}

export function prepareFields(
  fields: readonly SettingField[],
  providerConfig: AiProviderConfigPayload | null,
  t: Translate,
): SettingField[] {
  // Localizing comes first, so that the catalog's model names replace the labels it produced; in
  // the reverse order, a translation could replace a model's name.
  return fields
    .filter(({ key }) => !hiddenSettingKeys.includes(key))
    .map((field) => applyModelCatalog(localizeSettingField(field, t), providerConfig));
}
