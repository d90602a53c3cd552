/*
 * Exports the help center's provider, and the ticket dialog as a lazily imported panel.
 */
import { lazyPanel } from '../foundation/ui';

export { HelpCenterProvider } from './help-center-provider';

export const SupportTicket = lazyPanel(
  async () => (await import('./support/support-ticket')).SupportTicket,
);
