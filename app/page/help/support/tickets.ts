import { withTimeout } from '../../foundation/with-timeout';
import { loadFirestore } from '../../foundation/firebase';
import {
  collectAppDiagnostics,
  normalizeSupportRoute,
  redactSupportText,
  severityToPriority,
  supportCategoryOptions,
  supportSeverityOptions,
} from '../../foundation/support';

export const MAX_TITLE_LENGTH = 120;
export const MAX_DESCRIPTION_LENGTH = 4000;
const SEND_TIMEOUT_MS = 20_000;

export interface SupportTicketInput {
  category: string;
  severity: string;
  title: string;
  description: string;
  diagnosticConsent: boolean;
  route: string;
}

export type SupportUser = { uid: string; email?: string | null } | null;

/** Returns the document to store, with credentials redacted. Throws a message for the user. */
function buildSupportTicket(input: SupportTicketInput, user: SupportUser) {
  const title = redactSupportText(input.title).slice(0, MAX_TITLE_LENGTH);
  const description = redactSupportText(input.description).slice(0, MAX_DESCRIPTION_LENGTH);
  if (!user?.uid) throw new Error('You must be signed in before contacting support.');
  if (!title) throw new Error('Add a short title before sending this issue.');
  if (!description) throw new Error('Describe what happened before sending this issue.');

  const category = supportCategoryOptions.find(({ value }) => value === input.category)?.value;
  const severity =
    supportSeverityOptions.find(({ value }) => value === input.severity)?.value ?? 'info';
  return {
    source: 'app',
    status: 'open',
    priority: severityToPriority(severity),
    category: category ?? 'other',
    severity,
    userId: user.uid,
    userEmail: user.email || null,
    title,
    description,
    diagnosticConsent: input.diagnosticConsent,
    app: { ...collectAppDiagnostics(), route: normalizeSupportRoute(input.route) },
    telegram: null,
    closedAt: null,
  };
}

export async function createSupportTicket(input: SupportTicketInput, user: SupportUser) {
  const { addDoc, collection, getFirestoreDb, serverTimestamp } = await loadFirestore();
  const database = getFirestoreDb();
  if (!database) throw new Error('Support tickets require Firebase to be configured.');
  const now = serverTimestamp();
  const ticket = { ...buildSupportTicket(input, user), createdAt: now, updatedAt: now };
  const { id } = await withTimeout(
    addDoc(collection(database, 'supportTickets'), ticket),
    SEND_TIMEOUT_MS,
    'Support did not confirm in time. Your ticket may have arrived, so sending it again could file it twice.',
  );
  return { id, shortId: id.slice(0, 8).toUpperCase() };
}
