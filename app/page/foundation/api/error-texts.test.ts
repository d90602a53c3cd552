import { expect, test } from 'vitest';
import { buildResponseError, extractServerErrorText, requestErrorMessage } from './error-texts';

const html = (content: string) => `<!DOCTYPE html><html>${content}</html>`;
const bare = 'Server returned an HTML error page instead of an API response.';

test.each([
  ['', 'fallback'],
  ['{"error":" No route. ","message":"x"}', 'No route.'],
  ['{"error":"","message":" Gone. "}', 'Gone.'],
  ['{"error":"  ","message":"Gone."}', '{"error":"  ","message":"Gone."}'],
  [html('<title>502 Bad Gateway</title>'), 'Server returned an HTML error page: 502 Bad Gateway'],
  [
    html('<title>Error</title><pre>Cannot GET <b>/x</b> &amp; &lt;y&gt;</pre>'),
    'Server returned an HTML error page: Cannot GET  /x  & <y>',
  ],
  [html('<pre></pre>'), bare],
  ['x'.repeat(600), 'x'.repeat(600)],
  ['x'.repeat(700), `${'x'.repeat(597)}...`],
])('extracts from the body %j the message %j', (body, expected) => {
  expect(extractServerErrorText(body, 'fallback')).toBe(expected);
});

test('buildResponseError includes the label, the status and the reason', async () => {
  const refusal = new Response('{"error":"job not found"}', {
    status: 404,
    statusText: 'Not Found',
  });
  const error = await buildResponseError(refusal, 'Stream failed');
  expect(error.message).toBe('Stream failed: 404 Not Found - job not found');
  const silent = await buildResponseError(new Response(null, { status: 500 }), 'Stream failed');
  expect(silent.message).toBe('Stream failed: 500');
});

test('requestErrorMessage handles any thrown value', () => {
  expect(requestErrorMessage(new Error(' lost '), 'fallback')).toBe('lost');
  expect(requestErrorMessage(new Error(' '), 'fallback')).toBe('fallback');
  expect(requestErrorMessage(undefined, 'fallback')).toBe('fallback');
});
