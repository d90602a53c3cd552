import type { RequestHandler } from 'express';

/**
 * What programs of this computer reach without a signed-in user: the first-run wizard, the agent
 * tools, and the server itself where one service asks another.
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

/** Letter case counts here and nothing is decoded: another spelling needs a token. */
function isOpen(url: string): boolean {
  const [path = ''] = url.split('?');
  return openPaths.some((open) => path === open || path.startsWith(`${open}/`));
}

/** Stands before all routes under `/api` that aren't public. */
export function guardApi(checkToken: RequestHandler): RequestHandler {
  return (request, reply, next) =>
    isOpen(request.originalUrl) ? next() : checkToken(request, reply, next);
}
