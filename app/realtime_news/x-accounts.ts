/** The X accounts to follow: the user setting `X_FOLLOW_USERS`. */
import type { AppSettings } from '../app-settings';
import { InvalidInputError } from '../shared/errors';
import { REALTIME_NEWS_DEFAULT_X_HANDLES } from '../shared/settings';
import { parseRealtimeNewsXHandles } from '../shared/x-handles';

/** The saved handles, or the default ones while none is saved. */
export function getEffectiveRealtimeNewsXHandles(settings: AppSettings) {
  const { handles } = parseRealtimeNewsXHandles(settings.readSavedSettings()['X_FOLLOW_USERS']);
  const isSaved = handles.length > 0;
  return { handles: isSaved ? handles : REALTIME_NEWS_DEFAULT_X_HANDLES, isSaved };
}

/** Saves all handles or none. The next worker run follows them. */
export function saveRealtimeNewsXHandles(settings: AppSettings, value: unknown): void {
  const { handles, invalid } = parseRealtimeNewsXHandles(value);
  const code = 'invalid_x_handles';
  if (invalid.length) {
    const noun = invalid.length === 1 ? 'handle' : 'handles';
    throw new InvalidInputError(`Invalid X ${noun}: ${invalid.join(', ')}`, { code });
  }
  if (!handles.length) throw new InvalidInputError('At least one X account is required.', { code });
  settings.mergeAndWriteSettings({ X_FOLLOW_USERS: handles.join('\n') });
}
