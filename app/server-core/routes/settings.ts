import type { Express } from 'express';
import * as z from 'zod';
import type { AppSettings } from '../../app-settings';
import { createLogger } from '../../platform/logger';
import { sendFailure } from '../../platform/send-failure';
import { InvalidInputError } from '../../shared/errors';
import type { SettingsSaveReply } from '../../shared/settings';

const logger = createLogger('Settings');

export interface SettingsRouteOptions {
  settings: AppSettings;
  /** Reconnects to Interactive Brokers if needed. */
  followIbSettings: (reason: string) => void;
  /** Makes services that cache settings reload them. */
  refreshRuntime: () => void;
}

const saveRequestSchema = z.object({ values: z.record(z.string(), z.unknown()) });

export function registerSettingsRoutes(
  application: Express,
  { settings, followIbSettings, refreshRuntime }: SettingsRouteOptions,
): void {
  /** Synchronous, so that the reply shows the result of this save. */
  function save(body: unknown): SettingsSaveReply {
    const { success, data } = saveRequestSchema.safeParse(body);
    // An empty record clears all settings, so a missing one must be an error.
    if (!success) throw new InvalidInputError('values must be a record of settings.');
    const savedValues = settings.writeSavedSettings(data.values);
    // Pending connection tests won't save their result.
    settings.beginSave().markWritten();
    settings.applySavedSettingsToEnv({ override: true });
    followIbSettings('IB connection settings changed in Settings.');
    refreshRuntime();
    const payload = settings.getSettingsPayload();
    return {
      success: true,
      savedValues,
      settings: payload,
      restartRequired: payload.restartRequired,
    };
  }

  application.get('/api/settings', (_request, reply) => {
    reply.json(settings.getSettingsPayload());
  });
  application.put('/api/settings', (request, reply) => {
    try {
      reply.json(save(request.body));
    } catch (error) {
      sendFailure(reply, error, { logger, title: 'Failed to save settings:', status: 400 });
    }
  });
}
