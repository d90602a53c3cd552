import type { AiProviderConfigPayload } from '../../../shared/ai-providers';
import type { CodedText } from '../../../shared/coded-texts';
import type { SettingField } from '../../../shared/settings';
import { createStore, type Store } from '../../foundation/store';
import type { BrokerStatuses, SettingValues } from '../types';
import { isEdited } from './values';

interface SettingsState {
  /** As last received from the server, including hidden ones. */
  fields: SettingField[];
  values: SettingValues;
  providerConfig: AiProviderConfigPayload | null;
  brokerStatuses: BrokerStatuses;
  appVersion: string | null;
  loading: boolean;
  /** The settings file exists but can't be read. */
  isUnreadable: boolean;
  saving: boolean;
  restarting: boolean;
  successMessage: string | null;
  errorMessage: CodedText | null;
}

export type SettingsForm = Store<SettingsState>;

export const noMessages = { successMessage: null, errorMessage: null };

/** State of the settings page; one store per mount, so leaving the page discards unsaved edits. */
export function createSettingsForm(): SettingsForm {
  return createStore<SettingsState>({
    fields: [],
    values: {},
    providerConfig: null,
    brokerStatuses: {},
    appVersion: null,
    loading: true,
    isUnreadable: false,
    saving: false,
    restarting: false,
    ...noMessages,
  });
}

export function editSetting(form: SettingsForm, key: string, text: string): void {
  form.set(({ values }) => ({ values: { ...values, [key]: text }, ...noMessages }));
}

export const countUnsaved = ({ fields, values }: SettingsState): number =>
  fields.filter((field) => isEdited(field, values)).length;
