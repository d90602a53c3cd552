/*
 * Shows the workspace links and the state of the trading environment in a modal dialog that slides
 * in from the left. `openModal` receives the dialog element as its ref, so mounting the component
 * is what opens it. The links come from the shared `NavigationList`, and the lower section prints
 * summaries that the caller has already computed.
 */
import { X } from 'lucide-react';
import { LogoMark, Wordmark } from '../brand/logo';
import { useI18n } from '../i18n';
import { intentTones } from '../readouts';
import { IconButton, openModal, StatusDot } from '../ui';
import { NavigationList } from './navigation';
import type { WorkspaceStatus } from './use-workspace-status';

interface NavigationDrawerProps {
  /**
   * Passed in rather than read here, because `useWorkspaceStatus` starts its own polls and socket
   * connection on each use.
   */
  status: WorkspaceStatus;
  /**
   * Escape or a click outside closes the dialog, and its close event then calls this. The close
   * button calls it directly and leaves the dialog element open, so the owner must unmount the
   * drawer in response.
   */
  onClose: () => void;
}

/** The navigation of a narrow window. It overlays the screen, and is open while mounted. */
export function NavigationDrawer({ status, onClose }: NavigationDrawerProps) {
  const { t } = useI18n();
  const { broker, account, marketFeed, marketSession } = status;

  return (
    <dialog
      ref={openModal}
      closedby="any"
      aria-label={t('layout.navigation')}
      onClose={onClose}
      className="fixed inset-y-0 left-0 h-dvh max-h-none w-72 flex-col border-r border-line-strong bg-bar p-3 text-ink shadow-dialog transition-[translate] duration-200 ease-settle backdrop:bg-bar/70 open:flex starting:-translate-x-full"
    >
      <header className="mb-4 flex items-center gap-3 ps-1">
        <LogoMark />
        <div className="min-w-0 flex-1">
          <p className="text-xs text-muted">{t('layout.tradingConsole')}</p>
          <Wordmark className="text-lg" />
        </div>
        <IconButton label={t('layout.closeNavigation')} onClick={onClose}>
          <X size={18} />
        </IconButton>
      </header>
      <nav aria-label={t('layout.navigation')}>
        <NavigationList />
      </nav>
      <section className="mt-auto space-y-1 rounded-sm border border-line bg-card p-3 text-sm text-soft">
        <h2 className="text-xs text-muted">{t('layout.environment')}</h2>
        <p className="flex items-center gap-2.5 ps-1">
          <StatusDot tone={intentTones[broker.intent]} />
          {t('layout.broker')} {broker.label}
        </p>
        <p>
          {t('layout.marketSession')}: {marketSession.label}
        </p>
        <p>
          {t('layout.marketFeed')}: {marketFeed.detail} · {marketFeed.label}
        </p>
        <p>
          {t('layout.account')}: {account.label}
        </p>
      </section>
    </dialog>
  );
}
