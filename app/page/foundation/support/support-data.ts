import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { isRecord } from '../../../shared/value-readers';
import { loadFirestore } from '../firebase';
import { createLogger } from '../logger';
import {
  normalizePersistedOnboardingState,
  readStoredOnboardingState,
} from '../onboarding/persistence';
import { readStored } from '../store';
import { collectAppDiagnostics } from './app-diagnostics';
import { buildOnboardingSnapshot } from './onboarding-snapshot';
import { describeStrategy, strategyDocumentId } from './strategy-metadata';
import { listWatchlistSymbols, type WatchlistEntry } from './watchlist-summary';

/**
 * Keeps a small copy of how the user's workspace is set up, so that support can help. Never code,
 * prices, positions or keys.
 */

const profileDocument = 'diagnostics/profile';
/** Debounces a burst of changes into one write per document. */
const PROFILE_DELAY_MS = 900;
const STRATEGY_DELAY_MS = 700;

const logger = createLogger('SupportData');

/** One user's session. Writes in flight for an earlier user can't affect the next. */
interface Session {
  userId: string;
  /** Fields to be written, by document. */
  pending: Map<string, object>;
  timers: Map<string, ReturnType<typeof setTimeout>>;
  /** The symbols last queued. */
  watchlist: string | null;
}

let session: Session | null = null;

async function write({ userId }: Session, document: string, fields: object): Promise<void> {
  const { deleteField, doc, getFirestoreDb, serverTimestamp, setDoc } = await loadFirestore();
  const documents = getFirestoreDb();
  if (!documents) return;
  const isProfile = document === profileDocument;
  const user = `users/${userId}`;
  await setDoc(
    doc(documents, `${user}/${document}`),
    {
      userId,
      ...(isProfile && { diagnosticSchemaVersion: 1 }),
      ...fields,
      lastSyncedAt: serverTimestamp(),
    },
    { merge: true },
  );
  const touched = {
    uid: userId,
    [isProfile ? 'diagnosticProfileSyncedAt' : 'diagnosticStrategySyncedAt']: serverTimestamp(),
    supportProfileSyncedAt: deleteField(),
    supportStrategySyncedAt: deleteField(),
    updatedAt: serverTimestamp(),
  };
  await setDoc(doc(documents, user), touched, { merge: true });
}

async function flush(owner: Session, document: string): Promise<void> {
  clearTimeout(owner.timers.get(document));
  const fields = owner.pending.get(document);
  if (!fields) return;
  owner.pending.delete(document);
  try {
    await write(owner, document, fields);
  } catch (error) {
    // Retried with the next write; newer changes take precedence.
    owner.pending.set(document, { ...fields, ...owner.pending.get(document) });
    const what = document === profileDocument ? 'support profile' : 'strategy metadata';
    logger.warn(`Failed to sync ${what}:`, error);
  }
}

function queue(document: string, fields: object, delayMs: number): void {
  const owner = session;
  if (!owner) return;
  owner.pending.set(document, { ...owner.pending.get(document), ...fields });
  clearTimeout(owner.timers.get(document));
  owner.timers.set(
    document,
    setTimeout(() => void flush(owner, document), delayMs),
  );
}

function queueProfile(fields: object): void {
  queue(profileDocument, { ...fields, app: collectAppDiagnostics() }, PROFILE_DELAY_MS);
}

/** Call it when the first-run wizard is completed. */
export function captureOnboardingSnapshot(): void {
  const state = normalizePersistedOnboardingState(readStoredOnboardingState());
  if (state) queueProfile({ onboarding: buildOnboardingSnapshot(state) });
}

/** Call it after each change of the watchlist; only a change of its symbols is written. */
export function queueWatchlistSummarySync(entries: readonly WatchlistEntry[]): void {
  const symbols = listWatchlistSymbols(entries);
  const signature = symbols.join('|');
  if (!session || session.watchlist === signature) return;
  session.watchlist = signature;
  const updatedAt = new Date().toISOString();
  queueProfile({ watchlist: { symbols, count: symbols.length, updatedAt } });
}

/** Call it for each strategy that came from the server or was changed. */
export function queueStrategyMetadataSync(strategy: ClientStrategyDocument): void {
  const metadata = describeStrategy(strategy);
  if (!metadata) return;
  const document = `strategyMetadata/${strategyDocumentId(metadata.strategyId)}`;
  queue(document, metadata, STRATEGY_DELAY_MS);
}

/** Sets or clears the user. A new user's copy is seeded from browser storage. */
export function setSupportDataUser(user: { uid: string } | null): void {
  if (session?.userId !== user?.uid) {
    session?.timers.forEach((timer) => clearTimeout(timer));
    session = user && {
      userId: user.uid,
      pending: new Map(),
      timers: new Map(),
      watchlist: null,
    };
  }
  if (!session) return;

  captureOnboardingSnapshot();
  const watchlist = readStored('trading_watchlist');
  if (Array.isArray(watchlist)) queueWatchlistSummarySync(watchlist as WatchlistEntry[]);
  const strategies = readStored('client_strategy_documents_v1');
  if (Array.isArray(strategies)) {
    (strategies as ClientStrategyDocument[]).filter(isRecord).forEach(queueStrategyMetadataSync);
  }
  void flush(session, profileDocument);
}
