/**
 * Root certificates for Python installations without any: the one bundled with the app,
 * python.org's on macOS, and those on a Linux without a certificate package.
 */
import { realpathSync } from 'node:fs';
import path from 'node:path';
import { rootCertificates } from 'node:tls';
import { replaceFileSync } from '../platform/files';
import { createLogger } from '../platform/logger';
import { thisMachine, type Machine } from '../platform/search-path';
import { errorMessage } from '../shared/errors';

const logger = createLogger('PythonRuntime');

const linuxBundles = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/pki/ca-trust/extracted/pem/tls-ca-bundle.pem',
  '/etc/ssl/ca-bundle.pem',
  '/etc/ssl/cert.pem',
];

const macInstallerVersion = /^\/Library\/Frameworks\/Python\.framework\/Versions\/[^/]+/;

function resolveLinks(file: string): string {
  try {
    return realpathSync(file);
  } catch {
    return file;
  }
}

/** Whether an interpreter finds root certificates by itself. `file` is its resolved path. */
export function hasRootCertificates(file: string, machine: Machine = thisMachine): boolean {
  const { platform, exists } = machine;
  // Python uses the system's certificate store there.
  if (platform === 'win32') return true;
  if (path.basename(file).startsWith('qelt-python-runner')) return false;
  if (platform === 'darwin') {
    const installed = macInstallerVersion.exec(file)?.[0];
    return !installed || exists(`${installed}/etc/openssl/cert.pem`);
  }
  return linuxBundles.some(exists);
}

let writtenFile: string | undefined;

/** Environment variables that point an interpreter to certificates; none if it has its own. */
export function buildCertificateEnv(interpreter: string, dataRoot: string): NodeJS.ProcessEnv {
  if (process.env['SSL_CERT_FILE'] || process.env['SSL_CERT_DIR']) return {};
  if (hasRootCertificates(resolveLinks(interpreter))) return {};
  const file = path.join(dataRoot, 'root-certificates.pem');
  if (writtenFile !== file) {
    try {
      replaceFileSync(file, `${rootCertificates.join('\n')}\n`);
    } catch (error) {
      // Helpers that make no HTTPS requests work without them.
      logger.warn('Could not write root certificates:', errorMessage(error, 'unknown reason'));
      return {};
    }
    writtenFile = file;
  }
  return { SSL_CERT_FILE: file };
}
