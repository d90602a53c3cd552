import type { SecretStore } from '../../app/platform/secret-store';

/** Stands in for the system's keychain. */
export function createMemorySecretStore(secrets: Record<string, string> = {}): SecretStore {
  const held = new Map(Object.entries(secrets));
  return {
    get: (name) => held.get(name) ?? null,
    set: (name, secret) => void held.set(name, secret),
    delete: (name) => void held.delete(name),
  };
}
