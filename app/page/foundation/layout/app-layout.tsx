import { useEffect, useState, type ReactNode } from 'react';
import { etDateOf } from '../../../shared/market-time';
import { useAuth } from '../auth';
import { loadCopilotAlerts } from '../copilot';
import { useI18n } from '../i18n';
import { followPendingSignals } from '../live';
import {
  MarketClosedBanner,
  MessageDialog,
  NotificationBell,
  useInAppMessages,
} from '../notifications';
import { storageWarning, useStore } from '../store';
import { FaultBanner } from './fault-banner';
import { NavigationRail } from './navigation';
import { NavigationDrawer } from './navigation-drawer';
import { TopBar } from './top-bar';
import { useMinuteClock } from './use-minute-clock';
import { useWorkspaceStatus } from './use-workspace-status';

interface AppLayoutProps {
  onOpenSupportTicket: () => void;
  children: ReactNode;
}

/** The layout around every screen. It stays mounted during navigation. */
export function AppLayout({ onOpenSupportTicket, children }: AppLayoutProps) {
  const { t, textDir } = useI18n();
  const uid = useAuth().user?.uid ?? null;
  const now = useMinuteClock();
  const status = useWorkspaceStatus(now);
  const inbox = useInAppMessages(uid, now);
  const { isShown: isStorageFull } = useStore(storageWarning);
  const [navigationOpen, setNavigationOpen] = useState(false);
  const { messages, blocking } = inbox;

  useEffect(followPendingSignals, []);
  useEffect(() => {
    // Announces the alerts that have ended.
    loadCopilotAlerts();
  }, [now]);

  return (
    <div className="flex h-dvh flex-col overflow-clip">
      <TopBar
        status={status}
        onOpenNavigation={() => setNavigationOpen(true)}
        onOpenSupportTicket={onOpenSupportTicket}
        notifications={
          <NotificationBell
            messages={messages}
            infrastructure={[status.broker, status.marketData].filter(
              ({ intent }) => intent === 'warning' || intent === 'offline',
            )}
            onOpen={() => void inbox.refresh()}
            onCloseMessage={({ id }) => void inbox.closeMessages([id])}
            onOpenMessageCta={(message) => void inbox.openCta(message)}
            onClearMessages={() =>
              void inbox.closeMessages(
                messages.map(({ id }) => id),
                'clear',
              )
            }
          />
        }
      />
      <div className="flex min-h-0 flex-1">
        <NavigationRail />
        <div className="flex min-w-0 flex-1 flex-col">
          {/* Remounts on each ET day: the app may stay open over a weekend. */}
          <MarketClosedBanner key={etDateOf(now)} />
          {status.isPythonMissing && (
            <FaultBanner>
              {`${t('layout.pythonMissing.title')}. ${t('layout.pythonMissing.advice')}`}
            </FaultBanner>
          )}
          {isStorageFull && (
            <FaultBanner onDismiss={() => storageWarning.set({ isShown: false })}>
              {t('layout.storageFull')}
            </FaultBanner>
          )}
          <main dir={textDir} className="relative min-h-0 flex-1 overflow-y-auto">
            {children}
          </main>
        </div>
      </div>
      {navigationOpen && (
        <NavigationDrawer status={status} onClose={() => setNavigationOpen(false)} />
      )}
      {blocking && (
        <MessageDialog
          key={blocking.id}
          message={blocking}
          onClose={() => void inbox.closeMessages([blocking.id])}
          onOpenCta={() => void inbox.openCta(blocking)}
        />
      )}
    </div>
  );
}
