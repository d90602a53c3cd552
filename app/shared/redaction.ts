/**
 * What must not leave the machine in reports: who the user is, what lets others in, what they
 * trade. Each rule works on what the rules before it left.
 */
const redactions: [found: RegExp, replacement: string][] = [
  // The look-behind keeps a long run of letters from being tried from each of its characters.
  [/(?<![\w.%+-])[\w.%+-]+@[a-z\d.-]+\.[a-z]{2,}/gi, '<email>'],
  [/\b(?:Bearer|Basic)\s+[\w.~+/=-]+/gi, '<auth>'],
  [/\bAIza[\w-]{20,}\b/g, '<api_key>'],
  [/\bGOCSPX-[\w-]+\b/g, '<oauth_secret>'],
  // Also within `client_secret` and `API_KEY_ID`, and in quotes, which JSON inside a text escapes.
  [
    /(?:api[_-]?key|token|secret|password|authorization)(?:[_-]?(?:key|id))*\\*["']?\s*[:=]\s*\\*(?:"[^"\r\n]+|'[^'\r\n]+|[^"',\s}]+)/gi,
    '<secret>',
  ],
  // Of Interactive Brokers: U1234567, DU1234567.
  [/\b[A-Z]{1,3}\d{5,}\b/g, '<account>'],
  [/\$-?\d+(?:,\d{3})*(?:\.\d+)?/g, '<money>'],
  [/\b\d+(?:\.\d+)?\s*(?:shares?|qty|quantity|contracts?)\b/gi, '<quantity>'],
  [/(\/(?:Users|home)\/)[^/\s]+/g, '$1<user>'],
  // The name may hold blanks where a backslash shows its end.
  [/\b([A-Z]:\\+Users\\+)(?:[^\\/:*?"<>|\r\n]+(?=\\)|[^\\\s"']+)/gi, '$1<user>'],
  // Ticker-like words, but not the letter of a drive.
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

/** Users name these strategies, often after the symbol that they trade. */
const strategyId = /(\/python-strategies\/)(?!(?:signals|deployments)(?:\/|$))[^/]+/;

/** The path of a call with ids and symbols replaced, so that calls can be counted by kind. */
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
