export type SettingType = 'number' | 'string' | 'select' | 'password' | 'textarea';

/** A setting that the user can change. Its key is also the name of its environment variable. */
export interface SettingDefinition {
  section: string;
  key: string;
  label: string;
  description: string;
  type: SettingType;
  /** The allowed values of a select; the empty one means the default. */
  options?: readonly string[];
  /** The label of each non-empty option. */
  valueLabels?: Readonly<Record<string, string>>;
  defaultValue: string;
  placeholder?: string;
}

export interface SettingField extends SettingDefinition {
  /** The saved value, empty when none is saved. */
  value: string;
  /** The value in effect, from the environment, the settings or the default. */
  effectiveValue: string;
  isSaved: boolean;
  /** It was cleared, and the previous value stays in use until the next start. */
  requiresRestart: boolean;
}

export interface SettingsPayload {
  success: true;
  settingsFile: string;
  fields: SettingField[];
  /** The text of the settings file, without secrets. */
  envText: string;
  restartRequired: boolean;
}

export interface SettingsSaveRequest {
  /** By key. Replaces all saved settings, except that a secret is kept unless it is given. */
  values: Record<string, string>;
}

export interface SettingsSaveReply {
  success: true;
  savedValues: Record<string, string>;
  settings: SettingsPayload;
  restartRequired: boolean;
}

/** The code of an error reply: the settings file exists but can't be read. */
export const SETTINGS_UNREADABLE = 'SETTINGS_UNREADABLE';

/** Masks a stored secret in replies; sent back, it leaves the secret unchanged. */
export const SECRET_VALUE_MASK = '•'.repeat(8);

/** The market-news accounts on X that are followed when the user chose none. */
export const REALTIME_NEWS_DEFAULT_X_HANDLES = ['ReutersBiz', 'CNBC', 'MarketWatch'];
