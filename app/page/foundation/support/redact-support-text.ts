import { BARE_SECRET } from '../../../shared/redaction';

const MAX_ROUTE_LENGTH = 240;

const bearerToken = /\b(Bearer\s+)[\w.~+/-]+=*/gi;

// Also matches inside quotes (escaped in nested JSON), and in client_secret or API_KEY_ID.
const namedSecret =
  /((?:api[_\-\s]?key|secret|password|token)(?:[_\-\s]?(?:key|id))*\\*["']?)\s*[:=]\s*(?:\\*"[^"]*"?|\\*'[^']*'?|[^\s,;]+)/gi;

/** Redacts tokens and passwords from a support message. Truncate only afterwards. */
export function redactSupportText(text: string): string {
  return text
    .replaceAll('\0', '')
    .replace(/\r\n?/g, '\n')
    .replace(bearerToken, '$1[redacted]')
    .replace(namedSecret, '$1: [redacted]')
    .replace(BARE_SECRET, '[redacted]')
    .trim();
}

/** Returns the route that a ticket refers to, or "/" if it isn't a path. */
export function normalizeSupportRoute(route: string | null | undefined): string {
  const path = (route ?? '').trim();
  return path.startsWith('/') ? path.slice(0, MAX_ROUTE_LENGTH) : '/';
}
