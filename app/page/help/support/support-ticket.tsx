/*
 * Shows the dialog for reporting an issue, which has two stages. It starts with the form, and once
 * the form reports the ID of a created ticket, a receipt with that ID takes its place. Wording on
 * the receipt depends on whether the app runs with a local cloud and whether a support chat is
 * configured.
 */
import { CircleCheck, X } from 'lucide-react';
import { useId, useState } from 'react';
import { buildSettings } from '../../foundation/build-settings';
import { localCloud } from '../../foundation/firebase';
import { createLogger } from '../../foundation/logger';
import { openExternalLink } from '../../foundation/open-external-link';
import { Button, EmptyState, Modal } from '../../foundation/ui';
import { TicketForm } from './ticket-form';
import type { SupportUser } from './tickets';

interface SupportTicketProps {
  /** The path, query and fragment of the current screen. */
  route: string;
  /**
   * Handed on to the form, which refuses to send without one.
   */
  user: SupportUser;
  /**
   * Used by the close button, the form's Cancel and the receipt's Done alike.
   */
  onClose: () => void;
}

/** The "Report an issue" dialog, in English only. Opens with an empty form. */
export function SupportTicket({ route, user, onClose }: SupportTicketProps) {
  const titleId = useId();
  // Null while the form is shown. Nothing sets it back, so another report needs the dialog to be
  // mounted again.
  const [shortId, setShortId] = useState<string | null>(null);
  return (
    <Modal
      aria-labelledby={titleId}
      lang="en"
      // A click outside the dialog must not discard the report.
      closedBy="closerequest"
      onClose={onClose}
      className="w-[36rem]"
    >
      <header className="flex items-center border-b border-line py-3 ps-5 pe-2.5">
        <div className="flex-1">
          <p className="text-xs font-semibold tracking-wider text-accent uppercase">Beta support</p>
          <h2 id={titleId} className="text-lg font-semibold">
            Report an issue
          </h2>
        </div>
        <Button
          tone="quiet"
          aria-label="Close support ticket"
          title="Close"
          icon={<X size={16} />}
          onClick={onClose}
          className="w-8 px-0!"
        />
      </header>
      {shortId ? (
        <TicketReceipt shortId={shortId} onClose={onClose} />
      ) : (
        <TicketForm route={route} user={user} onCreated={setShortId} onCancel={onClose} />
      )}
    </Modal>
  );
}

/**
 * If the app's own way of opening links fails, the browser opens a new tab. `noopener` and
 * `noreferrer` keep that page from reaching this window and from learning its address.
 */
function openSupportChat(url: string): void {
  openExternalLink(url).catch((error: unknown) => {
    createLogger('SupportTicket').warn('Failed to open Telegram support URL:', error);
    window.open(url, '_blank', 'noopener,noreferrer');
  });
}

/**
 * The local case is decided first, so it wins even when a chat URL is set: with no service behind
 * the ticket, its ID would be of no use in a conversation.
 */
function describeNext(chatUrl?: string): string {
  if (localCloud) {
    // Begins with a space because it is appended to a finished sentence, and is empty if there is
    // no file to name.
    const place = localCloud.file ? ` It is in ${localCloud.file}` : '';
    return `This copy has no support service, so nobody receives the ticket.${place}`;
  }
  return chatUrl
    ? 'Use this ID if you continue the conversation in Telegram.'
    : 'Keep this ID in case support asks for it.';
}

/**
 * The form and its controls are gone when this appears, so Done takes the focus. The chat button
 * is shown only if a URL is configured.
 */
function TicketReceipt({ shortId, onClose }: { shortId: string; onClose: () => void }) {
  const chatUrl = buildSettings.supportChatUrl;
  const place = localCloud ? 'Kept on this computer' : 'Issue received';
  return (
    <div role="status">
      <EmptyState
        icon={<CircleCheck size={20} className="text-accent" />}
        title={`${place}. Ticket ID: ${shortId}`}
        action={
          <div className="flex gap-2">
            <Button tone="primary" autoFocus onClick={onClose}>
              Done
            </Button>
            {chatUrl && (
              <Button onClick={() => openSupportChat(chatUrl)}>Open Telegram support group</Button>
            )}
          </div>
        }
      >
        <span className="wrap-anywhere">{describeNext(chatUrl)}</span>
      </EmptyState>
    </div>
  );
}
