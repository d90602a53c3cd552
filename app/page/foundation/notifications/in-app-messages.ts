import type { Timestamp } from 'firebase/firestore/lite';
import { isRecord, readDateText, safeIsoDate, toMilliseconds } from '../../../shared/value-readers';
import { loadFirestore } from '../firebase';
import { formatDayAndMinute } from '../format';

/** A message from the Nimbrel team to one user. Times are ISO 8601 or another date format. */
export interface InAppMessage {
  id: string;
  campaignId: string;
  title: string;
  body: string;
  severity: 'info' | 'warning' | 'critical';
  /** A blocking message opens as a modal dialog. */
  displayMode: 'blocking' | 'inbox';
  /** The call-to-action button. */
  cta: { label: string; url: string } | null;
  sentAt: string | null;
  expiresAt: string | null;
  readAt: string | null;
  closedAt: string | null;
}

const MAX_MESSAGES = 50;

const textOr = (value: unknown, fallback: string) => (typeof value === 'string' ? value : fallback);

const isTimestamp = (value: unknown): value is Timestamp =>
  isRecord(value) && typeof value['toMillis'] === 'function';

function readTime(value: unknown): string | null {
  if (isTimestamp(value)) return safeIsoDate(value.toMillis());
  return readDateText(value);
}

function readCta(value: unknown): InAppMessage['cta'] {
  if (!isRecord(value)) return null;
  const label = textOr(value['label'], '').trim();
  const url = textOr(value['url'], '').trim();
  return label && url ? { label, url } : null;
}

/** Messages are written by hand, so missing fields are tolerated. */
function readMessage(id: string, fields: Record<string, unknown>): InAppMessage {
  const { severity } = fields;
  return {
    id,
    campaignId: textOr(fields['campaignId'], id),
    title: textOr(fields['title'], 'Nimbrel message'),
    body: textOr(fields['body'], ''),
    severity: severity === 'warning' || severity === 'critical' ? severity : 'info',
    displayMode: fields['displayMode'] === 'inbox' ? 'inbox' : 'blocking',
    cta: readCta(fields['cta']),
    sentAt: readTime(fields['sentAt']),
    expiresAt: readTime(fields['expiresAt']),
    readAt: readTime(fields['readAt']),
    closedAt: readTime(fields['closedAt']),
  };
}

const folderOf = (uid: string) => `users/${uid}/inAppMessages`;

/** The user's newest messages. None without a Firebase project. */
export async function fetchInAppMessages(uid: string): Promise<InAppMessage[]> {
  const { collection, getDocs, getFirestoreDb, limit, orderBy, query } = await loadFirestore();
  const documents = getFirestoreDb();
  if (!documents) return [];
  const found = await getDocs(
    query(collection(documents, folderOf(uid)), orderBy('sentAt', 'desc'), limit(MAX_MESSAGES)),
  );
  return found.docs.map((message) => readMessage(message.id, message.data()));
}

export async function storeMessagesClosed(uid: string, ids: string[]): Promise<void> {
  const { doc, getFirestoreDb, serverTimestamp, updateDoc } = await loadFirestore();
  const documents = getFirestoreDb();
  if (!documents) return;
  const now = serverTimestamp();
  const closed = { readAt: now, closedAt: now, updatedAt: now };
  await Promise.all(ids.map((id) => updateDoc(doc(documents, folderOf(uid), id), closed)));
}

export function isMessageVisible({ closedAt, expiresAt }: InAppMessage, now: Date): boolean {
  const end = toMilliseconds(expiresAt);
  return !closedAt && (end === null || end > now.getTime());
}

/** Detects the direction from the message's own text, regardless of the UI language. */
export function messageTextDirection({ title, body }: InAppMessage): 'ltr' | 'rtl' {
  return /[\u0590-\u08ff]/.test(`${title}\n${body}`) ? 'rtl' : 'ltr';
}

/** Formats in local time; empty when there is no time. */
export function formatMessageTime(time: string | null): string {
  const instant = toMilliseconds(time);
  return instant === null ? '' : formatDayAndMinute(instant);
}
