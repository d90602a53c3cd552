import type { Express } from 'express';
import type { SignedInUserReply } from '../../shared/signed-in-user';

/** Returns the signed-in user, whom the API guard has authenticated. */
export function registerAccountRoute(application: Express): void {
  application.get('/api/auth/me', ({ auth }, reply) => {
    const answer: SignedInUserReply = {
      success: true,
      user: {
        uid: auth?.uid ?? null,
        email: auth?.email ?? null,
        displayName: auth?.name ?? null,
        photoURL: auth?.picture ?? null,
        provider: auth?.provider ?? null,
        emailVerified: auth?.emailVerified ?? false,
      },
    };
    reply.json(answer);
  });
}
