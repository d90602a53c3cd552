/*
 * Derives a signing key, its public half and a key id from one private key in PEM text. The text
 * is the only input that has to be kept: the same text gives the same key id and key set after a
 * restart.
 */
import { createPrivateKey, createPublicKey, generateKeyPairSync } from 'node:crypto';
import { jwtVerify, SignJWT, type JWTPayload } from 'jose';

export function makePrivateKey(): string {
  return generateKeyPairSync('rsa', {
    modulusLength: 2048,
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
    publicKeyEncoding: { type: 'spki', format: 'pem' },
  }).privateKey;
}

/** Signs and verifies all tokens of this cloud with one RSA key. */
export function createSigner(privateKeyText: string, now: () => number) {
  const privateKey = createPrivateKey(privateKeyText);
  const publicKey = createPublicKey(privateKey);
  const publicJwk = publicKey.export({ format: 'jwk' });
  const keyId = String(publicJwk['n']).slice(0, 16);

  return {
    keyId,
    keySet: { keys: [{ ...publicJwk, kid: keyId, alg: 'RS256', use: 'sig' }] },

    // Adds no times of its own, so the claims must bring `exp`, without which `verify` rejects the
    // token.
    sign(claims: JWTPayload): Promise<string> {
      return new SignJWT(claims)
        .setProtectedHeader({ alg: 'RS256', kid: keyId, typ: 'JWT' })
        .sign(privateKey);
    },

    async verify(token: string, expected: { issuer: string; audience: string }) {
      // Expiry is judged by the injected clock, not the system's.
      const { payload } = await jwtVerify(token, publicKey, {
        ...expected,
        algorithms: ['RS256'],
        requiredClaims: ['sub', 'exp'],
        currentDate: new Date(now()),
      });
      return payload as JWTPayload & { sub: string };
    },
  };
}

export type Signer = ReturnType<typeof createSigner>;
