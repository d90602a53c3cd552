import { createRequire } from 'node:module';
import { AppError, errorMessage } from '../shared/errors';

/** Named secrets. Every operation throws when the store refuses it. */
export interface SecretStore {
  get(name: string): string | null;
  set(name: string, secret: string): void;
  /** Does nothing when there is no such secret. */
  delete(name: string): void;
}

/** The keyring's own errors only mention D-Bus and sockets. */
const linuxAdvice = ' On Linux it needs a secret service, such as GNOME Keyring or KWallet.';

/** The system's keychain: Keychain, Credential Manager or, on Linux, the secret service. */
export function createKeychainSecretStore(service: string): SecretStore {
  function access<Result>(
    name: string,
    action: string,
    use: (entry: import('@napi-rs/keyring').Entry) => Result,
  ): Result {
    try {
      // Loaded lazily, so that everything else still works where the native module is missing.
      const { Entry } = createRequire(import.meta.url)(
        '@napi-rs/keyring',
      ) as typeof import('@napi-rs/keyring');
      // On Linux the kernel keyring would lose the secret when the session ends.
      return use(new Entry(service, name, { linux: { store: 'secret-service' } }));
    } catch (error) {
      const advice = process.platform === 'linux' ? linuxAdvice : '';
      const reason = errorMessage(error, 'unknown error');
      throw new AppError(
        `The system's keychain could not ${action} ${name}.${advice} (${reason})`,
        { httpStatus: 503, code: 'SECRET_STORE_UNAVAILABLE', cause: error },
      );
    }
  }

  return {
    get: (name) => access(name, 'read', (entry) => entry.getPassword()),
    set: (name, secret) => access(name, 'keep', (entry) => entry.setPassword(secret)),
    delete: (name) => {
      access(name, 'remove', (entry) => entry.deleteCredential());
    },
  };
}
