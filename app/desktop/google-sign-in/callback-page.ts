/*
 * Sends the small HTML page that the browser shows when the sign-in returns to the app, and waits
 * until the response is over.
 */
import type { ServerResponse } from 'node:http';
import { finished } from 'node:stream/promises';

export interface CallbackPage {
  title: string;
  text: string;
}

/**
 * Shows the sign-in's result in the browser. Resolves when the page is sent or the tab is closed,
 * which doesn't undo the sign-in.
 */
export async function sendCallbackPage(
  reply: ServerResponse,
  { title, text }: CallbackPage,
): Promise<void> {
  // The page belongs to a single sign-in, so it isn't cached. `Connection: close` keeps the
  // browser from holding an idle connection to the callback server.
  reply.writeHead(200, {
    'Content-Type': 'text/html; charset=utf-8',
    'Cache-Control': 'no-store',
    Connection: 'close',
  });
  reply.end(`<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <title>${title}</title>
    <style>
      body {
        margin: 0; min-height: 100vh; display: grid; place-items: center;
        background: #07090d; color: #e2e8f0; font: 16px/1.5 system-ui, sans-serif;
      }
      main {
        max-width: 420px; margin: 24px; padding: 32px; text-align: center;
        background: #0f172a; border: 1px solid #1e293b; border-radius: 12px;
      }
      h1 { margin: 0 0 8px; font-size: 22px; }
      p { margin: 0; color: #94a3b8; }
    </style>
  </head>
  <body>
    <main>
      <h1>${title}</h1>
      <p>${text}</p>
    </main>
  </body>
</html>`);
  // `finished` rejects if the connection closes early; ignoring that keeps a closed tab from
  // failing the caller.
  await finished(reply).catch(() => {});
}
