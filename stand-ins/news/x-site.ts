/** X as seen by a browser: a sign-in page, a session cookie, and timelines rendered by a script. */
import { Router, type Request } from 'express';
import type { Market } from '../market-feed';
import { escapeHtml, renderPage } from '../web-page';
import { writeStories } from './stories';

const SIGN_IN_PATH = '/i/flow/login';
const SESSION_LIFETIME_MS = 365 * 86_400_000;
const TIMELINE_DELAY_MS = 200;
const symbols = ['NVDA', 'TSLA', 'SPY', 'AAPL', 'PLTR', 'META', 'AMD'];

interface XSiteOptions {
  market: Market;
  now: () => number;
  signsInByItself: boolean;
}

/** Handles that begin with "missing" have no account. */
export function createXSite({ market, now, signsInByItself }: XSiteOptions) {
  const router = Router();
  // Counted rather than random, so that a session survives a restart of the demo.
  let session = 1;
  const isSignedIn = (request: Request) =>
    request.get('Cookie')?.split('; ').includes(`auth_token=demo-${session}`);

  router.get('/login', (request, reply) => {
    reply.redirect(isSignedIn(request) ? '/home' : SIGN_IN_PATH);
  });

  router.get(SIGN_IN_PATH, (request, reply) => {
    // Only the sign-in window continues by itself, not a timeline that requires a sign-in.
    const goesOn = signsInByItself && !('redirect_after_login' in request.query);
    const body =
      '<p>This page stands in for X. It needs no account and no password.</p>' +
      '<a href="/i/flow/session">Continue as the demo user</a>' +
      (goesOn ? '<script>document.querySelector("a").click()</script>' : '');
    reply.send(renderPage('Sign in to the demo X', body));
  });

  router.get('/i/flow/session', (_request, reply) => {
    reply.cookie('auth_token', `demo-${session}`, { httpOnly: true, maxAge: SESSION_LIFETIME_MS });
    reply.redirect('/home');
  });

  router.get('/home', (_request, reply) => {
    reply.send(renderPage('Signed in', '<p>This window closes by itself.</p>'));
  });

  router.get('/:handle', (request, reply) => {
    const { handle } = request.params;
    if (!isSignedIn(request)) {
      reply.redirect(`${SIGN_IN_PATH}?redirect_after_login=${encodeURIComponent(request.path)}`);
      return;
    }
    const body =
      `<template>${renderTimeline(handle)}</template><script>setTimeout(() => ` +
      `document.querySelector("main").append(document.querySelector("template").content), ${TIMELINE_DELAY_MS})</script>`;
    reply.send(renderPage(`@${handle}`, body));
  });

  function renderTimeline(handle: string): string {
    if (handle.startsWith('missing')) {
      return '<div data-testid="emptyState">This account doesn’t exist</div>';
    }
    const post = (text: string, footer: string) =>
      `<article data-testid="tweet"><div data-testid="tweetText">${escapeHtml(text)}</div>${footer}</article>`;
    const posts = writeStories(market, handle, symbols, now()).map(({ id, title, publishedAt }) =>
      post(
        title,
        `<a href="/${encodeURIComponent(handle)}/status/${id}"><time datetime="${publishedAt.toISOString()}">now</time></a>`,
      ),
    );
    return [post('An advertisement', '<span>Ad</span>'), ...posts].join('');
  }

  return {
    router,
    /** Invalidates the session. The browser keeps its cookie. */
    revokeSession: () => void (session += 1),
  };
}
