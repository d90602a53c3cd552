import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import type {
  DesktopBridge,
  PendingUpdate,
  UpdateDownloadProgress as Progress,
} from '../../../shared/desktop-bridge';
import { I18nProvider } from '../i18n';
import { UpdateDownloadProgress, UpdateReadyButton } from './index';

let root: Root | undefined;

/** Renders the page with a fake desktop updater: its initial state, and events sent by the test. */
function openInDesktop(pending: PendingUpdate | null, progress: Progress | null) {
  const listeners = new Set<{ name: string; listener: (payload: never) => void }>();
  const subscribe = (name: string) => (listener: (payload: never) => void) => {
    const subscription = { name, listener };
    listeners.add(subscription);
    return () => listeners.delete(subscription);
  };
  const restartAndInstall = vi.fn<DesktopBridge['nimbrelUpdater']['restartAndInstall']>();
  vi.stubGlobal('nimbrelUpdater', {
    getPendingUpdate: async () => pending,
    getDownloadProgress: async () => progress,
    restartAndInstall,
    onUpdateReady: subscribe('ready'),
    onDownloadProgress: subscribe('progress'),
    onDownloadError: subscribe('error'),
  });
  const shown = createRoot(document.body.appendChild(document.createElement('div')));
  root = shown;
  flushSync(() =>
    shown.render(
      <I18nProvider>
        <UpdateReadyButton />
        <UpdateDownloadProgress />
      </I18nProvider>,
    ),
  );
  function emit(event: string, payload: unknown) {
    for (const { name, listener } of listeners) if (name === event) listener(payload as never);
  }
  return { restartAndInstall, emit, listeners };
}

afterEach(() => {
  root?.unmount();
  document.body.replaceChildren();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const download = { percent: 0, transferred: 0, total: 0, bytesPerSecond: 0, version: '1.4.0' };

it.each([
  [{ percent: 37.5, bytesPerSecond: 512 * 1024 }, '38%', '37.5%', '512 KB/s'],
  [{ percent: 104.6, bytesPerSecond: 1_048_576 }, '100%', '100%', '1.0 MB/s'],
  [{ percent: -3, bytesPerSecond: 300 }, '0%', '0%', '1 KB/s'],
  [{ percent: 99.6, bytesPerSecond: 0 }, '100%', '99.6%', ''],
])('shows the download progress %j', async (progress, percent, width, speed) => {
  openInDesktop(null, { ...download, ...progress });
  const card = page.getByRole('status');
  await expect.element(card).toHaveTextContent(`Downloading update v1.4.0${percent}${speed}`);
  const bar = card.element().querySelector<HTMLElement>('[style]');
  expect(bar?.style.width).toBe(width);
});

it('replaces the progress card with a restart button when the update is ready', async () => {
  const { restartAndInstall, emit, listeners } = openInDesktop(null, null);
  emit('progress', download);
  await expect.element(page.getByRole('status')).toBeVisible();
  emit('error', { message: 'Offline' });
  await expect.element(page.getByRole('status')).not.toBeInTheDocument();
  emit('progress', download);
  emit('ready', { version: null, message: null });
  const button = page.getByRole('button', { name: 'Restart to install the update' });
  await expect.element(button).toHaveTextContent('Update ready');
  await expect.element(page.getByRole('status')).not.toBeInTheDocument();

  vi.spyOn(console, 'warn').mockImplementation(() => {});
  let fail = (_error: Error) => {};
  restartAndInstall.mockReturnValueOnce(new Promise((_, reject) => (fail = reject)));
  await button.click();
  await expect.element(button).toHaveTextContent('Restarting…');
  fail(new Error('The installer is missing'));
  await expect.element(button).toHaveTextContent('Update ready');
  await button.click();
  expect(restartAndInstall).toHaveBeenCalledTimes(2);

  root?.unmount();
  expect(listeners.size).toBe(0);
});

it('shows the restart button for an update that was ready before the page loaded', async () => {
  openInDesktop({ version: '1.4.0', message: null }, null);
  const name = 'Nimbrel 1.4.0 is ready — restart to install.';
  await expect.element(page.getByRole('button', { name })).toBeVisible();
});
