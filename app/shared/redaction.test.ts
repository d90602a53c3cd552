import { expect, test } from 'vitest';
import { normalizeTelemetryEndpointGroup, redactText } from './redaction';

const googleKey = `AI${'za'}${'x1'.repeat(15)}`;

test.each([
  ['Sold 100 shares of AAPL at $1,234.50', 'Sold <quantity> of <symbol> at <money>'],
  ['mail jo.do+x@example.co.uk now', 'mail <email> now'],
  ['sent Bearer abc.DEF-123== twice', 'sent <auth> twice'],
  [`key ${googleKey}!`, 'key <api_key>!'],
  ['invalid key sk-proj-Ab12_cd34-Ef56gh78', 'invalid key <secret>'],
  ['expired: eyJhbGciOi.eyJzdWIi-x.c2ln_1', 'expired: <secret>'],
  ['HTTP error', '<symbol> error'],
  ['Request failed with status code 503', 'Request failed with status code 503'],
  ['order 12345 of BTC-USD at 187.46', 'order <num> of <symbol> at <num>'],
  // Secrets after a name such as `token`.
  ['password: hunter2, then', '<secret>, then'],
  ['Authorization: Bearer abc', '<secret>'],
  ['{"token":"abc","user":1}', '{"<secret>","user":1}'],
  [String.raw`{\"api_key\": \"abc\"}`, String.raw`{\"<secret>"}`],
  ["{ 'password' : 'two words' }", "{ '<secret>' }"],
  ['client_secret=abc&x', 'client_<secret>'],
  ['ALPACA_API_KEY_ID=PKX1', 'ALPACA_<secret>'],
  ['account DU1234567 is closed', 'account <account> is closed'],
  // User names in paths.
  ['at /Users/jo/app/x.js', 'at /Users/<user>/app/x.js'],
  ['no /home/jo/.config/x', 'no /home/<user>/.config/x'],
  [String.raw`at C:\Users\jo\x.js`, String.raw`at C:\Users\<user>\x.js`],
  [String.raw`"C:\\Users\\Jo Do\\x.js"`, String.raw`"C:\\Users\\<user>\\x.js"`],
  [String.raw`no file C:\Users\JO there`, String.raw`no file C:\Users\<user> there`],
])('%s is redacted to %s', (text, expected) => {
  expect(redactText(text, 200)).toBe(expected);
});

test('text is truncated only after the redaction', () => {
  expect(redactText('a token=abcdef', 10)).toBe('a <secret>');
  expect(redactText('x'.repeat(200), 96, '…')).toBe(`${'x'.repeat(95)}…`);
  expect(redactText('x'.repeat(96), 96, '…')).toBe('x'.repeat(96));
});

test.each([
  ['/api/orders/12345/cancel', '/api/orders/:id/cancel'],
  ['/api/research/AAPL/snapshot?force=true', '/api/research/:symbol/snapshot'],
  ['/api/x/BTC-USD/BRK-B/aapl', '/api/x/:symbol/BRK-B/aapl'],
  ['/api/jobs/deadBEEF01/', '/api/jobs/:id/'],
  [`/api/jobs/${'job-'.repeat(6)}`, '/api/jobs/:id'],
  ['/api/python-strategies/orb-soxl/run-once', '/api/python-strategies/:id/run-once'],
  ['/api/python-strategies/signals?limit=20', '/api/python-strategies/signals'],
  ['', 'unknown'],
  [undefined, 'unknown'],
])('the endpoint group of %s is %s', (url, expected) => {
  expect(normalizeTelemetryEndpointGroup(url)).toBe(expected);
});
