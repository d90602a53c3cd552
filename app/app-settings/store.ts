/** The user's settings: a text file, with secrets in the system's keychain instead. */
import { isDemoRun } from '../platform/demo';
import { fillUnsetVariables, parseEnvText, readEnvFile, readEnvText } from '../platform/env-file';
import { replaceFileSync } from '../platform/files';
import { createLogger } from '../platform/logger';
import type { SecretStore } from '../platform/secret-store';
import { AppError, errorMessage } from '../shared/errors';
import {
  SECRET_VALUE_MASK,
  SETTINGS_UNREADABLE,
  type SettingField,
  type SettingsPayload,
} from '../shared/settings';
import { createSaveOrder } from './save-order';
import { SECRET_SETTING_KEYS, SETTING_KEYS, SETTINGS_DEFINITIONS } from './schema';
import {
  formatSettings,
  keepValidSettings,
  normalizeSettings,
  raiseToMinima,
  type SettingValues,
} from './values';

const logger = createLogger('Settings');

/** Names the settings that the user's own environment holds. */
const GIVEN_SETTINGS = 'NIMBREL_GIVEN_SETTINGS';

/**
 * An emptied one takes its default at once. The first two decide whether Alpaca orders are live; the
 * simulation's are no more than numbers. Another broker must not become active in that way.
 */
const RESET_AT_ONCE_KEYS = [
  'ALPACA_TRADING_MODE',
  'ALPACA_LIVE_TRADING_ACK',
  ...[...SETTING_KEYS].filter((key) => key.startsWith('SIM_')),
];

/** The demo is started with its stand-in's address in these, and no save replaces it. */
const DEMO_PINNED_KEYS = ['IB_HOST', 'IB_PORT'];

export interface AppSettingsOptions {
  settingsFile: string;
  /** Gives what neither the environment nor the settings hold. */
  projectEnvFile: string;
  secretStore: SecretStore;
  env?: NodeJS.ProcessEnv;
}

export type AppSettings = ReturnType<typeof createAppSettings>;

function pickSettings(variables: SettingValues): Record<string, string> {
  return Object.fromEntries(Object.entries(variables).filter(([key]) => SETTING_KEYS.has(key)));
}

export function createAppSettings({
  settingsFile,
  projectEnvFile,
  secretStore,
  env = process.env,
}: AppSettingsOptions) {
  /** What was last told of the keychain: it is asked again and again. */
  let complaint = '';
  /** The settings that the process was started with. */
  let givenValues: SettingValues = {};
  /** The settings couldn't be read when they were last applied. */
  let isBlind = false;

  function readHeldSecret(key: string): string {
    try {
      return secretStore.get(key) ?? '';
    } catch (error) {
      const reason = errorMessage(error, `Could not read the held ${key}.`);
      if (reason !== complaint) logger.warn('The app goes on without saved secrets.', reason);
      complaint = reason;
      return '';
    }
  }

  /** Why the file can't be read although it exists; null when it can, or is missing. */
  function findReadError(): AppError | null {
    try {
      readEnvText(settingsFile);
      return null;
    } catch (error) {
      const reason = errorMessage(error, 'unknown reason');
      return new AppError(
        `Your settings can't be read, so no order is sent, changed or cancelled. ${settingsFile}: ${reason}`,
        { code: SETTINGS_UNREADABLE, httpStatus: 503, cause: error },
      );
    }
  }

  /**
   * Throws while the settings exist but can't be read, since they name the broker. Once they can, they
   * are applied, and the user must see the account before an order goes there.
   */
  function assertInForce(): void {
    const error = findReadError();
    if (error) throw error;
    if (!isBlind) return;
    applySavedSettingsToEnv();
    throw new AppError(
      'Your settings could be read again and are in force now. Check the account, then try again.',
    );
  }

  /** By key, secrets in clear: for the server only. */
  function readSavedSettings(): Record<string, string> {
    const saved = pickSettings(readEnvFile(settingsFile));
    for (const key of SECRET_SETTING_KEYS) {
      // A file that was edited by hand may hold one in clear, until the next write.
      const secret = readHeldSecret(key) || saved[key];
      if (secret) saved[key] = secret;
      else delete saved[key];
    }
    return saved;
  }

  const readProjectEnvSettings = (): Record<string, string> =>
    pickSettings(readEnvFile(projectEnvFile));

  /** Only an empty text removes a secret: whoever leaves it out or sends the mask doesn't know it. */
  function writeSecret(key: string, given: unknown, secret: string, clearSecret: string): void {
    if (given == null || secret === SECRET_VALUE_MASK) {
      if (clearSecret && !secretStore.get(key)) secretStore.set(key, clearSecret);
    } else if (secret) {
      secretStore.set(key, secret);
    } else {
      secretStore.delete(key);
    }
  }

  function restoreSecret(key: string, secret: string): void {
    if (readHeldSecret(key) === secret) return;
    if (secret) secretStore.set(key, secret);
    else secretStore.delete(key);
  }

  /**
   * Replaces all saved settings, except secrets that aren't given, and returns what is saved now.
   * Throws with nothing changed when a value is invalid or the keychain or the file refuses.
   */
  function writeSavedSettings(values: Readonly<Record<string, unknown>>): Record<string, string> {
    const saved: Record<string, string> = { ...normalizeSettings(values) };
    // Fails when the file is there but can't be read: it would be lost with all that it holds.
    const old = parseEnvText(readEnvText(settingsFile) ?? '');
    const oldSecrets = SECRET_SETTING_KEYS.map((key) => [key, readHeldSecret(key)] as const);
    for (const key of SECRET_SETTING_KEYS) {
      writeSecret(key, values[key], saved[key] ?? '', old[key] ?? '');
    }
    try {
      replaceFileSync(settingsFile, formatSettings(saved), { mode: 0o600 });
    } catch (error) {
      // The file still names the old key id, which the new secret doesn't fit.
      for (const [key, secret] of oldSecrets) restoreSecret(key, secret);
      throw error;
    }
    for (const key of SECRET_SETTING_KEYS) {
      if (readHeldSecret(key)) saved[key] = SECRET_VALUE_MASK;
      else delete saved[key];
    }
    return saved;
  }

  /**
   * A restarted app inherits the environment of the one before it, with all that its settings had
   * given it. Without this a removed secret would stay in use.
   */
  function forgetInheritedSettings(): void {
    const given = env[GIVEN_SETTINGS]?.split(',') ?? [...SETTING_KEYS].filter((key) => env[key]);
    for (const key of SETTING_KEYS) {
      if (!given.includes(key)) delete env[key];
    }
    env[GIVEN_SETTINGS] = given.join(',');
    givenValues = pickSettings(env as SettingValues);
  }

  function overrideEnv(saved: SettingValues): void {
    Object.assign(env, saved);
    const emptied = RESET_AT_ONCE_KEYS.filter((key) => !saved[key]);
    for (const key of [...emptied, ...(isDemoRun(env) ? DEMO_PINNED_KEYS : [])]) {
      if (givenValues[key]) env[key] = givenValues[key];
      else delete env[key];
    }
  }

  /**
   * Gives the environment the saved settings, then the project's. At the start, variables that are
   * set win; after a save the settings do (`override`). A removed setting stays until a restart,
   * except for `RESET_AT_ONCE_KEYS`.
   */
  function applySavedSettingsToEnv({ override = false } = {}): Record<string, string> {
    const saved = readSavedSettings();
    if (override) {
      overrideEnv(saved);
    } else {
      forgetInheritedSettings();
      fillUnsetVariables(env, saved);
    }
    fillUnsetVariables(env, readProjectEnvSettings());
    isBlind = findReadError() !== null;
    // Without the user's choice no real account is the active one.
    if (isBlind) fillUnsetVariables(env, { BROKER_PROFILE: 'simulation' });
    return saved;
  }

  /** Saves some values beside the saved ones and applies them. A blank value clears nothing. */
  function mergeAndWriteSettings(values: SettingValues): void {
    const changes = Object.entries(values).filter(([, value]) => value.trim());
    // Left out, a held secret is kept without a write to the keychain, which may refuse.
    const kept = Object.entries(raiseToMinima(readSavedSettings())).filter(
      ([key]) => !SECRET_SETTING_KEYS.includes(key),
    );
    writeSavedSettings(Object.fromEntries([...kept, ...changes]));
    applySavedSettingsToEnv({ override: true });
  }

  /** Throws while the settings can't be read: an empty form would hide that. */
  function getSettingsPayload(): SettingsPayload {
    const error = findReadError();
    if (error) throw error;
    if (isBlind) applySavedSettingsToEnv();
    const saved = readSavedSettings();
    const ofProject = readProjectEnvSettings();
    const fields = SETTINGS_DEFINITIONS.map((definition): SettingField => {
      const { key, type, defaultValue } = definition;
      const value = saved[key] ?? '';
      const effectiveValue = env[key] || value || ofProject[key] || defaultValue;
      const show = (text: string) => (type === 'password' && text ? SECRET_VALUE_MASK : text);
      return {
        ...definition,
        value: show(value),
        effectiveValue: show(effectiveValue),
        isSaved: value !== '',
        requiresRestart: true,
      };
    });
    const envText = formatSettings(keepValidSettings(saved));
    return { success: true, settingsFile, fields, envText, restartRequired: true };
  }

  return {
    assertInForce,
    readSavedSettings,
    readProjectEnvSettings,
    writeSavedSettings,
    mergeAndWriteSettings,
    beginSave: createSaveOrder(),
    applySavedSettingsToEnv,
    getSettingsPayload,
  };
}
