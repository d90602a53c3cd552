/** 128 bits of the digest: distinguishes users without identifying them. */
const HASH_LENGTH = 32;

/** Returns null without Web Crypto, which exists only on localhost and over https. */
export async function hashTelemetryUserId(uid: string): Promise<string | null> {
  const { subtle } = globalThis.crypto as { subtle?: SubtleCrypto };
  if (!subtle || !uid.trim()) return null;
  const digest = await subtle.digest('SHA-256', new TextEncoder().encode(uid.trim()));
  const bytes = [...new Uint8Array(digest)];
  return bytes
    .map((byte) => byte.toString(16).padStart(2, '0'))
    .join('')
    .slice(0, HASH_LENGTH);
}
