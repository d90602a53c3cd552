import type { Express } from 'express';
import type { SignedInUserReply } from '../../shared/signed-in-user';

/** Returns the signed-in user, whom the API guard has authenticated. */
export function registerAccountRoute(application: Express): void {
  application.get('/api/auth/me', ({ auth }, reply) => {
    const { uid, email, name, picture, provider, emailVerified } = auth!;
    const user = { uid, email, displayName: name, photoURL: picture, provider, emailVerified };
    reply.json({ success: true, user } satisfies SignedInUserReply);
  });
}
