import { ArrowDownToLine } from 'lucide-react';
import { useEffect, useState } from 'react';
import { clamp } from '../../../shared/clamp';
import type {
  DesktopBridge,
  UpdateDownloadProgress as Progress,
} from '../../../shared/desktop-bridge';
import { followDesktop } from '../follow-desktop';
import { useI18n } from '../i18n';

/** Empty while the speed is zero. */
function describeSpeed(bytesPerSecond: number): string {
  if (!(bytesPerSecond > 0)) return '';
  const megabytes = bytesPerSecond / 1024 ** 2;
  if (megabytes >= 1) return `${megabytes.toFixed(1)} MB/s`;
  return `${Math.max(1, Math.round(bytesPerSecond / 1024))} KB/s`;
}

/** A small progress card, shown while the desktop app downloads an update. */
export function UpdateDownloadProgress() {
  const { t } = useI18n();
  const [progress, setProgress] = useState<Progress | null>(null);

  useEffect(() => {
    const { nimbrelUpdater } = window as Partial<DesktopBridge>;
    if (!nimbrelUpdater) return;
    const { getDownloadProgress, onDownloadProgress, onUpdateReady, onDownloadError } =
      nimbrelUpdater;
    const end = () => setProgress(null);
    const unsubscribes = [
      followDesktop(getDownloadProgress, onDownloadProgress, setProgress),
      onUpdateReady(end),
      onDownloadError(end),
    ];
    return () => unsubscribes.forEach((unsubscribe) => unsubscribe());
  }, []);

  if (!progress) return null;
  const percent = clamp(progress.percent || 0, 0, 100);
  const speed = describeSpeed(progress.bytesPerSecond);
  return (
    <div
      role="status"
      className="m-3 rounded-md border border-line-strong bg-float p-3 shadow-float"
    >
      <p className="flex items-center gap-2.5">
        <ArrowDownToLine size={14} aria-hidden className="shrink-0 text-accent" />
        <span className="truncate font-medium">
          {t('watchlist.downloadingUpdate')}
          {progress.version && ` v${progress.version}`}
        </span>
        <span className="figure ms-auto text-soft">{Math.round(percent)}%</span>
      </p>
      <div className="mt-2.5 h-1 overflow-clip rounded-full bg-track">
        <div
          style={{ width: `${percent}%` }}
          className="h-full bg-accent transition-[width] duration-300"
        />
      </div>
      {speed && <p className="figure mt-2 text-sm text-muted">{speed}</p>}
    </div>
  );
}
