const longestRoute = 240;

const bearerToken = /\b(Bearer\s+)[\w.~+/-]+=*/gi;

// In quotes too, which JSON inside a text escapes, and within client_secret or API_KEY_ID.
const namedSecret =
  /((?:api[_\-\s]?key|secret|password|token)(?:[_\-\s]?(?:key|id))*\\*["']?)\s*[:=]\s*(?:\\*"[^"]*"?|\\*'[^']*'?|[^\s,;]+)/gi;

/** What a user writes to support, without tokens and passwords. Cut it to its length afterwards. */
export function redactSupportText(text: string): string {
  return text
    .replaceAll('\0', '')
    .replace(/\r\n?/g, '\n')
    .replace(bearerToken, '$1[redacted]')
    .replace(namedSecret, '$1: [redacted]')
    .trim();
}

/** The screen that a ticket speaks of; "/" for what is no path. */
export function normalizeSupportRoute(route: string | null | undefined): string {
  const path = (route ?? '').trim();
  return path.startsWith('/') ? path.slice(0, longestRoute) : '/';
}
