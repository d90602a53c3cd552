import { createLogger } from '../../platform/logger';
import type { DesktopHost, DesktopWindow, UpdateProgress, WindowOptions } from '../hosts/host';
import { renderProgressPage, type ProgressPageTexts } from './progress-page';

const logger = createLogger('Updater');

const units = ['B', 'KB', 'MB', 'GB'];

/** `1.5 KB`; empty unless the amount is above 0. */
function formatBytes(bytes: number | undefined): string {
  if (!bytes || !Number.isFinite(bytes) || bytes < 0) return '';
  let [amount, unit] = [bytes, 0];
  for (; amount >= 1024 && unit < units.length - 1; unit += 1) amount /= 1024;
  return `${amount.toFixed(unit === 0 ? 0 : 1)} ${units[unit]}`;
}

const options: WindowOptions = {
  title: 'Updating Nimbrel',
  width: 520,
  height: 300,
  minWidth: 420,
  minHeight: 260,
  background: '#0f172a',
  opening: 'when-painted',
  fixedSize: true,
  macButtons: { x: 18, y: 18 },
};

/** Shows the download of a required update, before the app has any other window. */
export function createProgressWindow(host: DesktopHost) {
  let window: DesktopWindow | null = null;

  /** Dropped while the document loads; the next progress event has the same data. */
  function callPage(functionName: string, ...args: unknown[]): void {
    window?.call(functionName, ...args).catch(() => {});
  }

  return {
    /** If the window can't open, the update continues without it. */
    async open(texts: ProgressPageTexts): Promise<void> {
      const page = encodeURIComponent(renderProgressPage(texts));
      const warn = (error: unknown): void => {
        logger.warn('Could not show required update window:', error);
      };
      try {
        window = await host.openWindow(options);
        window.load(`data:text/html;charset=utf-8,${page}`).catch(warn);
      } catch (error) {
        warn(error);
      }
    },

    focus: (): void => window?.focus(),

    showProgress({ percent = 0, transferred, total }: UpdateProgress): void {
      const [done, all] = [formatBytes(transferred), formatBytes(total)];
      callPage('setUpdateProgress', percent, done && all && `${done} of ${all}`);
    },

    showStatus: (text: string): void => callPage('setUpdateStatus', text),

    close(): void {
      window?.close();
      window = null;
    },
  };
}

export type ProgressWindow = ReturnType<typeof createProgressWindow>;
