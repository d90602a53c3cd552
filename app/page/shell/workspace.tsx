/*
 * Wraps the routed screen in the app layout and the help provider, and opens a support ticket over
 * it on request. The layout just signals that a ticket is wanted; whether it's open is kept here.
 */
import { useState, type ReactNode } from 'react';
import { useLocation } from 'react-router';
import { useAuth } from '../foundation/auth';
import { AppLayout } from '../foundation/layout';
import { HelpCenterProvider, SupportTicket } from '../help';
import { useDeploymentUpdates } from '../strategy-lab';

/** The app layout with help and support, which the foundation can't import itself. */
export function Workspace({ children }: { children: ReactNode }) {
  const { user } = useAuth();
  // The ticket gets the full route, for example `/settings#news`, and it follows along if the user
  // navigates while the ticket is open.
  const { pathname, search, hash } = useLocation();
  const [isTicketOpen, setTicketOpen] = useState(false);
  useDeploymentUpdates();
  return (
    <HelpCenterProvider>
      <AppLayout onOpenSupportTicket={() => setTicketOpen(true)}>{children}</AppLayout>
      {isTicketOpen && (
        <SupportTicket
          route={pathname + search + hash}
          user={user}
          onClose={() => setTicketOpen(false)}
        />
      )}
    </HelpCenterProvider>
  );
}
