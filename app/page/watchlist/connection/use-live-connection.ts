/*
 * Ties one socket to the lifetime of a desk and writes its events to the desk's connection state,
 * from which others read the feed. One effect opens the socket and closes it on unmount or for
 * another desk. A second one compares the idle state with that of its previous run and restores
 * live data when idling has ended or the computer has woken. The server's 'app-window' event
 * separately starts the check for a guest.
 */
import { use, useEffect, useRef } from 'react';
import type { DesktopBridge } from '../../../shared/desktop-bridge';
import { createApiSocket } from '../../foundation/api';
import { IdleDataSaverContext } from '../../foundation/idle';
import { createLogger } from '../../foundation/logger';
import { sleep } from '../../foundation/sleep';
import type { Desk } from '../desk/desk';
import { restoreLiveData } from './restore-live-data';

const logger = createLogger('WatchList');

const ASK_AGAIN_MS = 1_000;

/** Finds out whether the strategies run in another window, which belongs to the app. */
async function findGuest(desk: Desk, hasWindow: boolean): Promise<void> {
  const { nimbrelShell } = window as Partial<DesktopBridge>;
  try {
    // Without an app window the process isn't asked, and the page is no guest. With a window but
    // no bridge, as in another browser, the awaited value is undefined, so the page is a guest.
    desk.connection.set({ isGuest: hasWindow && !(await nimbrelShell?.runsServer()) });
  } catch (error) {
    // Until that is known, no strategy runs.
    logger.error('The desktop process did not say whether strategies run here:', error);
    await sleep(ASK_AGAIN_MS);
    await findGuest(desk, hasWindow);
  }
}

function openConnection(desk: Desk): () => void {
  const { connection, subscriptions } = desk;
  const socket = createApiSocket();
  socket.on('connect', () => {
    logger.info('Socket connected:', socket.id);
    connection.set({ isConnected: true, feed: 'active' });
  });
  socket.on('disconnect', (reason) => {
    logger.info('Socket disconnected:', reason);
    connection.set({ isConnected: false, feed: 'restoring' });
  });
  socket.on('connect_error', (error) => {
    logger.error('Socket connection error:', error);
    connection.set({ isConnected: false, feed: 'error' });
  });
  socket.on('app-window', ({ hasWindow }) => void findGuest(desk, hasWindow));
  // Handlers and subscriptions are in place before the socket is put in the desk, where
  // `restoreLiveData` finds it.
  const stopServing = subscriptions.serve(socket);
  connection.set({ socket });
  return () => {
    stopServing();
    // Must come before `disconnect`, or the handler above would set the feed to 'restoring' during
    // the teardown.
    socket.off();
    socket.disconnect();
    connection.set({ socket: null, isConnected: false });
  };
}

/**
 * Opens the socket, pauses the feed while the user is idle, and reconnects after idling or a sleep.
 */
export function useLiveConnection(desk: Desk): void {
  const { isUiDataSaverActive: isSavingData, wakeGeneration } = use(IdleDataSaverContext);
  // Starts with the values of the first render, so the effect's first run finds no change and
  // doesn't reconnect.
  const seen = useRef({ isSavingData, wakeGeneration });

  useEffect(() => openConnection(desk), [desk]);

  useEffect(() => {
    const before = seen.current;
    seen.current = { isSavingData, wakeGeneration };
    desk.connection.set({ isSavingData });
    const hasWoken = wakeGeneration > before.wakeGeneration;
    const isBack = before.isSavingData && !isSavingData;
    // One call even if both are true, with idling as the logged reason.
    if (isBack || hasWoken) restoreLiveData(desk, isBack ? 'idle-resume' : 'power-resume');
  }, [desk, isSavingData, wakeGeneration]);
}
