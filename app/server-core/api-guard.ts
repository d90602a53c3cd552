import type { RequestHandler } from 'express';

/**
 * Routes that need no token: for the first-run wizard, agent tools and calls between our own
 * services.
 */
const openPaths = [
  '/api/ai-provider-config',
  '/api/strategy-backtest/historical-bars',
  '/api/watchlist-copilot',
  '/api/python-strategies',
  '/api/ai/trade-assistant',
  '/api/ai/symbol-overview',
  '/api/onboarding',
];

/** Case-sensitive and without decoding: any other spelling needs a token. */
function isOpen(url: string): boolean {
  const [path = ''] = url.split('?');
  return openPaths.some((open) => path === open || path.startsWith(`${open}/`));
}

/** Middleware that authenticates all other routes under `/api`. */
export function guardApi(checkToken: RequestHandler): RequestHandler {
  return (request, reply, next) =>
    isOpen(request.originalUrl) ? next() : checkToken(request, reply, next);
}
