import { useCallback, useEffect, useRef, useState } from 'react';
import { useNavigate } from 'react-router';
import { createLogger } from '../logger';
import { openExternalLink } from '../open-external-link';
import { reportError } from '../telemetry';
import { trackLatest } from '../track-latest';
import {
  fetchInAppMessages,
  isMessageVisible,
  storeMessagesClosed,
  type InAppMessage,
} from './in-app-messages';

const logger = createLogger('InAppMessages');

function report(error: unknown, action: string): void {
  reportError(error, {
    source: 'renderer',
    severity: 'warning',
    context: { feature: 'in_app_messages', action, status: 'failed' },
  });
}

function close(messages: InAppMessage[], ids: ReadonlySet<string>): InAppMessage[] {
  const now = new Date().toISOString();
  return messages.map((message) =>
    ids.has(message.id)
      ? { ...message, readAt: message.readAt ?? now, closedAt: message.closedAt ?? now }
      : message,
  );
}

/** Returns the path of an in-app link (one leading slash), or null for an external URL. */
function readScreenPath(url: string): string | null {
  if (!/^\/(?!\/)/.test(url)) return null;
  // A backslash or line break after the slash would lead to another server too.
  const target = URL.parse(url, window.location.origin);
  if (target?.origin !== window.location.origin) return null;
  return target.pathname + target.search + target.hash;
}

interface Inbox {
  messages: InAppMessage[];
  /** The blocking messages that were open at the first load. Later ones never interrupt. */
  blockingIds: ReadonlySet<string> | null;
}

const emptyInbox: Inbox = { messages: [], blockingIds: null };

/** Returns the user's messages that are active at `now`. */
export function useInAppMessages(uid: string | null, now: Date) {
  const navigate = useNavigate();
  const [{ messages, blockingIds }, setInbox] = useState(emptyInbox);
  const [nextFetch] = useState(() => trackLatest());
  /** Dismissed locally, so that a stale response doesn't bring them back. */
  const closedIds = useRef(new Set<string>());

  const refresh = useCallback(async () => {
    if (!uid) return;
    const isLatest = nextFetch();
    try {
      const found = await fetchInAppMessages(uid);
      if (!isLatest()) return;
      const fetched = close(found, closedIds.current);
      const open = fetched.filter(
        (message) => message.displayMode === 'blocking' && isMessageVisible(message, new Date()),
      );
      setInbox((known) => ({
        messages: fetched,
        blockingIds: known.blockingIds ?? new Set(open.map(({ id }) => id)),
      }));
    } catch (error) {
      logger.warn('Failed to fetch admin messages:', error);
      report(error, 'fetch');
    }
  }, [uid, nextFetch]);

  useEffect(() => {
    const onVisibilityChange = () => {
      if (document.visibilityState === 'visible') void refresh();
    };
    closedIds.current = new Set();
    void refresh();
    document.addEventListener('visibilitychange', onVisibilityChange);
    return () => {
      document.removeEventListener('visibilitychange', onVisibilityChange);
      nextFetch();
      setInbox(emptyInbox);
    };
  }, [refresh, nextFetch]);

  /** Closes them on screen at once, then stores that. `action` labels a failure's error report. */
  async function closeMessages(ids: string[], action: 'close' | 'clear' = 'close'): Promise<void> {
    if (!uid || ids.length === 0) return;
    for (const id of ids) closedIds.current.add(id);
    setInbox((known) => ({ ...known, messages: close(known.messages, closedIds.current) }));
    try {
      await storeMessagesClosed(uid, ids);
    } catch (error) {
      // They reappear with the next response.
      for (const id of ids) closedIds.current.delete(id);
      logger.warn(`Failed to ${action} messages:`, error);
      report(error, action);
    }
  }

  /** Follows the message's button, which also closes the message. */
  async function openCta({ id, cta }: InAppMessage): Promise<void> {
    void closeMessages([id]);
    if (!cta) return;
    const path = readScreenPath(cta.url);
    if (path) {
      await navigate(path);
      return;
    }
    try {
      await openExternalLink(cta.url);
    } catch (error) {
      logger.warn('Failed to open external URL:', error);
      report(error, 'open_external');
    }
  }

  const visible = messages.filter((message) => isMessageVisible(message, now));
  return {
    messages: visible,
    blocking: visible.find(({ id }) => blockingIds?.has(id)) ?? null,
    refresh,
    closeMessages,
    openCta,
  };
}
