/** Matches keys and JSON Web Tokens that have no name such as `token` before them. */
export const BARE_SECRET = /\b(?:sk-[\w-]{16,}|eyJ[\w-]+\.[\w-]+\.[\w-]*)/g;

/**
 * What reports must not contain: the user's identity, credentials and trades. The rules apply in
 * order, each to the output of the previous one.
 */
const redactions: [found: RegExp, replacement: string][] = [
  // The look-behind prevents quadratic backtracking on a long run of letters.
  [/(?<![\w.%+-])[\w.%+-]+@[a-z\d.-]+\.[a-z]{2,}/gi, '<email>'],
  [/\b(?:Bearer|Basic)\s+[\w.~+/=-]+/gi, '<auth>'],
  [/\bAIza[\w-]{20,}\b/g, '<api_key>'],
  [/\bGOCSPX-[\w-]+\b/g, '<oauth_secret>'],
  [BARE_SECRET, '<secret>'],
  // Also matches in `client_secret` and `API_KEY_ID`, and inside quotes (escaped in nested JSON).
  [
    /(?:api[_-]?key|token|secret|password|authorization)(?:[_-]?(?:key|id))*\\*["']?\s*[:=]\s*\\*(?:"[^"\r\n]+|'[^'\r\n]+|[^"',\s}]+)/gi,
    '<secret>',
  ],
  // Interactive Brokers account ids: U1234567, DU1234567.
  [/\b[A-Z]{1,3}\d{5,}\b/g, '<account>'],
  [/\$-?\d+(?:,\d{3})*(?:\.\d+)?/g, '<money>'],
  [/\b\d+(?:\.\d+)?\s*(?:shares?|qty|quantity|contracts?)\b/gi, '<quantity>'],
  [/(\/(?:Users|home)\/)[^/\s]+/g, '$1<user>'],
  // The user name may contain spaces if a backslash ends it.
  [/\b([A-Z]:\\+Users\\+)(?:[^\\/:*?"<>|\r\n]+(?=\\)|[^\\\s"']+)/gi, '$1<user>'],
  // Ticker-like words, except drive letters.
  [/\b(?![A-Z]:[\\/])[A-Z]{1,5}(?:-[A-Z]{2,4})?\b/g, '<symbol>'],
  [/\b\d{4,}\b/g, '<num>'],
  [/\b\d+\.\d+\b/g, '<num>'],
];

/**
 * Redacts private data, and truncates only afterwards so that no partial secret slips through.
 * Truncated text ends with `ending`, which counts toward the length.
 */
export function redactText(text: string, maximumLength: number, ending = ''): string {
  let redacted = text;
  for (const [found, replacement] of redactions) redacted = redacted.replace(found, replacement);
  if (redacted.length <= maximumLength) return redacted;
  return redacted.slice(0, maximumLength - ending.length) + ending;
}

/** Masks known secrets wherever a text quotes them. */
export function maskSecrets(text: string, secrets: readonly string[]): string {
  // An unset secret would match between all letters.
  return secrets.filter(Boolean).reduce((masked, one) => masked.replaceAll(one, '***'), text);
}

/** Followed by strategy ids, which users name themselves, often after the symbol. */
const strategyId = /(\/python-strategies\/)(?!(?:signals|deployments)(?:\/|$))[^/]+/;

/** Returns the path of a request with ids and symbols replaced, to group requests by endpoint. */
export function normalizeTelemetryEndpointGroup(url: string | null | undefined): string {
  const [path = ''] = (url || 'unknown').split('?');
  const [start, ...segments] = path.replace(strategyId, '$1:id').split('/');
  return [start, ...segments.map(nameSegment)].join('/');
}

function nameSegment(segment: string): string {
  if (/^(\d+|[\da-f]{8,})$/i.test(segment)) return ':id';
  if (/^[A-Z]{1,6}(-[A-Z]{2,4})?$/.test(segment)) return ':symbol';
  return segment.length >= 24 ? ':id' : segment;
}
