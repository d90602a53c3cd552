import type { AiProviderConfigPayload } from '../../../shared/ai-providers';
import type { CodedText } from '../../../shared/coded-texts';
import type { SettingField } from '../../../shared/settings';
import { createStore, type Store } from '../../foundation/store';
import type { BrokerStatuses, SettingValues } from '../types';
import { isEdited } from './values';

export const noMessages = {
  successMessage: null as string | null,
  errorMessage: null as CodedText | null,
  /** Those that trade by themselves in the account that was just chosen. */
  automaticStrategies: [] as readonly string[],
};

const initialState = {
  /** As last received from the server, including hidden ones. */
  fields: [] as SettingField[],
  values: {} as SettingValues,
  providerConfig: null as AiProviderConfigPayload | null,
  brokerStatuses: {} as BrokerStatuses,
  appVersion: null as string | null,
  loading: true,
  /** The settings file exists but can't be read. */
  isUnreadable: false,
  saving: false,
  restarting: false,
  ...noMessages,
};
type SettingsState = typeof initialState;

export type SettingsForm = Store<SettingsState>;

/** State of the settings page; one store per mount, so leaving the page discards unsaved edits. */
export const createSettingsForm = (): SettingsForm => createStore(initialState);

export function editSetting(form: SettingsForm, key: string, text: string): void {
  form.set(({ values }) => ({ values: { ...values, [key]: text }, ...noMessages }));
}

export const countUnsaved = ({ fields, values }: SettingsState): number =>
  fields.filter((field) => isEdited(field, values)).length;
