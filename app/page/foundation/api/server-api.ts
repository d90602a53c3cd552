import type { IbStatusReply } from '../../../shared/ib-status';
import type {
  SettingsPayload,
  SettingsSaveReply,
  SettingsSaveRequest,
} from '../../../shared/settings';
import { apiHttp } from './api-http';
import { logged } from './logged';

export const getSettings = (): Promise<SettingsPayload> => apiHttp.get('/api/settings');

/** Replaces the saved settings and returns the result. */
export async function putSettings(values: SettingsSaveRequest['values']): Promise<SettingsPayload> {
  const request: SettingsSaveRequest = { values };
  return (await apiHttp.put<SettingsSaveReply>('/api/settings', request)).settings;
}

export function getIBStatus(): Promise<IbStatusReply> {
  return logged('Error fetching IB status:', apiHttp.get('/api/ib-status'));
}
