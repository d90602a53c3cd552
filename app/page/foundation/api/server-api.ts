import type { IbStatusReply } from '../../../shared/ib-status';
import type {
  SettingsPayload,
  SettingsSaveReply,
  SettingsSaveRequest,
} from '../../../shared/settings';
import { createStore } from '../store';
import { apiHttp } from './api-http';
import { logged } from './logged';

export const getSettings = (): Promise<SettingsPayload> => apiHttp.get('/api/settings');

/** Counts the saves of this page: another account may be active after each. */
export const settingsSaves = createStore({ count: 0 });

/** Replaces the saved settings and returns the result. */
export async function putSettings(values: SettingsSaveRequest['values']): Promise<SettingsPayload> {
  const request: SettingsSaveRequest = { values };
  const { settings } = await apiHttp.put<SettingsSaveReply>('/api/settings', request);
  settingsSaves.set(({ count }) => ({ count: count + 1 }));
  return settings;
}

export function getIBStatus(): Promise<IbStatusReply> {
  return logged('Error fetching IB status:', apiHttp.get('/api/ib-status'));
}
