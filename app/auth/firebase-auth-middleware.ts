import type { RequestHandler, Response } from 'express';
import { errors } from 'jose';
import { createLogger, type Logger } from '../platform/logger';
import type { ApiErrorReply } from '../shared/api';
import { errorMessage } from '../shared/errors';
import type { BetaAllowlist } from './beta-allowlist';
import { isTokenCheckBypassed } from './config';
import type { AuthIdentity } from './types';
import { verifyFirebaseIdToken } from './verify-id-token';

const bypassIdentity: AuthIdentity = {
  uid: 'local-auth-bypass',
  email: null,
  emailVerified: false,
  name: 'Local Auth Bypass',
  picture: null,
  provider: 'bypass',
  claims: {},
};

export interface FirebaseAuthOptions {
  /** If empty, every request gets a 503, since no token can be verified. */
  projectId: string;
  betaAccess?: BetaAllowlist;
  logger?: Logger;
  verifyToken?: typeof verifyFirebaseIdToken;
}

/**
 * Rejects requests without a valid token, and during the beta those of users who aren't invited.
 */
export function createFirebaseAuthMiddleware(options: FirebaseAuthOptions): RequestHandler {
  const {
    betaAccess,
    logger = createLogger('Auth'),
    verifyToken = verifyFirebaseIdToken,
  } = options;
  const projectId = options.projectId.trim();
  const isBypassed = isTokenCheckBypassed();

  const isInvited = ({ email, emailVerified }: AuthIdentity) =>
    !betaAccess?.isEnforced() || (emailVerified && betaAccess.isEmailAllowed(email));

  return async (request, response, next) => {
    if (isBypassed) {
      request.auth = bypassIdentity;
      return next();
    }
    if (!projectId) {
      return refuse(response, 503, 'Firebase authentication is not configured on this app server.');
    }
    const token = /^Bearer\s+(.+)$/i.exec(request.headers.authorization ?? '')?.[1]?.trim();
    if (!token) return refuse(response, 401, 'Authentication required.');

    let identity: AuthIdentity;
    try {
      identity = await verifyToken(token, projectId);
    } catch (error) {
      logger.warn('Firebase ID token rejected:', errorMessage(error, 'unknown reason'));
      // Pages renew their tokens in time, so one that has expired points to a wrong clock.
      const hint =
        error instanceof errors.JWTExpired ? " Check this computer's date and time." : '';
      return refuse(response, 401, `Invalid or expired authentication token.${hint}`);
    }
    if (!isInvited(identity)) {
      logger.warn(`Beta access denied for ${identity.email ?? identity.uid}.`);
      return refuse(
        response,
        403,
        'This Google account is not approved for the Nimbrel external beta.',
        'BETA_ACCESS_DENIED',
      );
    }
    request.auth = identity;
    next();
  };
}

function refuse(response: Response, status: number, error: string, code?: string): void {
  const reply: ApiErrorReply = { success: false, error, ...(code ? { code } : {}) };
  response.status(status).json(reply);
}
