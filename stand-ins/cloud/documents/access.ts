import { decodeJwt } from 'jose';
import { CloudError } from '../errors';
import type { CloudContext } from '../context';
import type { DocumentWrite } from './store';

/** The caller: a signed-in user, the app's server with its service account, or nobody. */
export type Caller = { kind: 'user'; uid: string } | { kind: 'service' } | { kind: 'nobody' };

export async function identifyCaller(
  cloud: CloudContext,
  authorization: string | undefined,
): Promise<Caller> {
  const token = authorization?.match(/^Bearer (.+)$/)?.[1];
  if (!token) return { kind: 'nobody' };
  try {
    const serviceEmail = cloud.serviceAccount.client_email;
    if (decodeJwt(token).iss === serviceEmail) {
      // A service account signs its own tokens, with the document service as their audience.
      const audience = 'https://firestore.googleapis.com/';
      await cloud.signer.verify(token, { issuer: serviceEmail, audience });
      return { kind: 'service' };
    }
    const claims = await cloud.signer.verify(token, {
      issuer: cloud.issuer,
      audience: cloud.projectId,
    });
    return { kind: 'user', uid: claims.sub };
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    throw new CloudError(401, 'UNAUTHENTICATED', `Invalid authentication token: ${reason}`);
  }
}

function refuse(): never {
  throw new CloudError(403, 'PERMISSION_DENIED', 'Missing or insufficient permissions.');
}

function isOwn(caller: Caller, path: string): boolean {
  return caller.kind === 'user' && `${path}/`.startsWith(`users/${caller.uid}/`);
}

/** Users may read and write only below their own document. */
export function assertMayRead(caller: Caller, path: string): void {
  if (caller.kind !== 'service' && !isOwn(caller, path)) refuse();
}

/** Users may also create support tickets in their own name. */
export function assertMayWrite(caller: Caller, path: string, write: DocumentWrite): void {
  if (caller.kind === 'service' || isOwn(caller, path)) return;
  const author = write.update.fields?.['userId'];
  const isOwnTicket =
    caller.kind === 'user' &&
    /^supportTickets\/[^/]+$/.test(path) &&
    write.currentDocument?.exists === false &&
    author !== undefined &&
    'stringValue' in author &&
    author.stringValue === caller.uid;
  if (!isOwnTicket) refuse();
}
