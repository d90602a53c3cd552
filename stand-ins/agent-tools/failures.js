/** How a tool says that it can't answer now. */

export const LIMIT_SECONDS = 3600;

const messages = {
  login: 'Authentication failed: 401 Unauthorized. Sign in again.',
  'rate-limit': 'You have hit your usage limit. It resets in one hour.',
  fail: 'The model is overloaded.',
};

const statuses = { login: 401, 'rate-limit': 429, fail: 500 };

/** The failure that was asked for, or undefined. */
export function findFailure(traits) {
  const kind = Object.keys(messages).find((name) => traits.has(name));
  return kind && { kind, message: messages[kind], status: statuses[kind] };
}
