import { createLogger } from '../platform/logger';
import type { DesktopNotificationResult } from '../shared/desktop-bridge';
import { readRecord } from '../shared/value-readers';
import type { DesktopHost } from './hosts/host';
import type { MainWindow } from './main-window';

const logger = createLogger('Notifications');

const MAX_TITLE = 120;
const MAX_BODY = 240;

/** One line without control characters. Truncated text ends with an ellipsis, which counts. */
function cleanNotificationText(value: unknown, maximumLength: number): string {
  if (typeof value !== 'string') return '';
  // eslint-disable-next-line no-control-regex -- they are what has to go
  const text = value.replace(/[\s\u0000-\u001f\u007f]+/g, ' ').trim();
  if (text.length <= maximumLength) return text;
  // Drops half of a surrogate pair.
  const start = text.slice(0, maximumLength - 1).replace(/[\ud800-\udbff]$/, '');
  return `${start.trimEnd()}…`;
}

/** Shows a notification of the page, unless the app has the focus. */
export async function showNotification(
  host: DesktopHost,
  mainWindow: Pick<MainWindow, 'focus'>,
  request: unknown,
): Promise<DesktopNotificationResult> {
  if (!host.capabilities.notifications) return { ok: false, reason: 'unsupported' };
  const { title, body, silent } = readRecord(request);
  const notice = {
    title: cleanNotificationText(title, MAX_TITLE),
    body: cleanNotificationText(body, MAX_BODY),
    silent: silent !== false,
    onClick: () => mainWindow.focus(),
  };
  if (!notice.title) return { ok: false, reason: 'missing_title' };
  try {
    if (await host.isFocused()) return { ok: false, reason: 'app_focused' };
    await host.notify(notice);
    return { ok: true };
  } catch (error) {
    logger.warn('Failed to show desktop notification:', error);
    return { ok: false, reason: 'failed' };
  }
}
