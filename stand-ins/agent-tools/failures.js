/** How each tool reports a failure. */

export const LIMIT_SECONDS = 3600;
export const RETRIES = 5;

const statuses = { login: 401, 'rate-limit': 429, fail: 500 };
const limit = 'You have hit your usage limit. It resets in one hour.';

const failures = {
  codex: {
    login: {
      message:
        'unexpected status 401 Unauthorized: Missing bearer or basic authentication in header, url: https://codex.invalid/responses, request id: req_1',
      info: { httpConnectionFailed: { httpStatusCode: 401 } },
    },
    'rate-limit': { message: limit, info: 'usageLimitExceeded' },
    fail: {
      message: '{"type":"error","status":500,"error":{"message":"The model is overloaded."}}',
      info: 'other',
    },
  },
  claude: {
    login: { message: 'Not logged in · Please run /login', info: 'authentication_failed' },
    'rate-limit': { message: limit, info: 'rate_limit' },
    fail: { message: 'The model is overloaded.', info: 'unknown' },
  },
  agy: {
    login: { message: 'Authentication failed: 401 Unauthorized. Sign in again.' },
    'rate-limit': { message: limit },
    fail: { message: 'The model is overloaded.' },
  },
};

/** The requested failure, or undefined. `info` is the tool's error code. */
export function findFailure(tool, traits) {
  const kind = Object.keys(statuses).find((name) => traits.has(name));
  // Only a rate limit fails without retries.
  const isRetried = kind !== 'rate-limit';
  return kind && { ...failures[tool][kind], kind, status: statuses[kind], isRetried };
}

/** Codex also rejects the models that were retired for ChatGPT accounts. */
export function findCodexFailure(traits, model) {
  if (!/^gpt-5\.[45](-mini)?$/.test(model)) return findFailure('codex', traits);
  const detail = `The '${model}' model is not supported when using Codex with a ChatGPT account.`;
  return { message: JSON.stringify({ detail }), info: 'other' };
}

/** Messages of Codex while it retries, before a failure or without a network. */
export function listCodexRetries(traits, failure) {
  if (!traits.has('offline') && !failure?.isRetried) return [];
  return [2, 3].map((attempt) => `Reconnecting... ${attempt}/${RETRIES}`);
}
