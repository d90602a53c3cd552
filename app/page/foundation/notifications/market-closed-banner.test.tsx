import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { MarketStatusReply } from '../../../shared/market-status';
import { I18nProvider } from '../i18n';
import { MarketClosedBanner } from './index';

let root: Root | undefined;

/** Reloads the page with this market status from the server. */
async function load(reply: Partial<MarketStatusReply>, status = 200): Promise<void> {
  root?.unmount();
  const answer = vi.fn(async () => Response.json(reply, { status }));
  vi.stubGlobal('fetch', answer);
  const shown = createRoot(document.body.appendChild(document.createElement('div')));
  root = shown;
  flushSync(() =>
    shown.render(
      <I18nProvider>
        <MarketClosedBanner />
      </I18nProvider>,
    ),
  );
  await vi.waitFor(() => expect(answer).toHaveBeenCalled());
  // Gives the reply time to be processed and rendered.
  await new Promise((resolve) => setTimeout(resolve, 50));
}

afterEach(() => {
  root?.unmount();
  document.body.replaceChildren();
  vi.unstubAllGlobals();
  vi.useRealTimers();
  sessionStorage.clear();
});

const weekend = { date: '2026-06-13', closed: true, earlyClose: false, reason: 'Weekend' };
const shownText = () => document.querySelector('[role=status]')?.textContent ?? null;

it.each([
  [weekend, 'US market closed today — Weekend'],
  [{ ...weekend, reason: null }, 'US market closed today'],
  [
    { closed: false, earlyClose: true, reason: 'Christmas Eve' },
    'US market: early close today — Christmas Eve',
  ],
  [{ closed: false, earlyClose: false, reason: null }, null],
  [{}, null],
])('for %j shows %s', async (reply, text) => {
  await load(reply);
  await expect.poll(shownText).toBe(text);
});

it('shows nothing after a server error', async () => {
  await load(weekend, 500);
  expect(shownText()).toBeNull();
});

it.each([
  ['2026-06-13T15:00:00Z', ''],
  ['2026-06-12T15:00:00Z', null],
])('on %s, reserves its space before the reply only if the market is closed', (now, text) => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(now) });
  void load(weekend);
  expect(shownText()).toBe(text);
});

it('stays dismissed for the rest of the day', async () => {
  await load(weekend);
  await page.getByRole('button', { name: 'Dismiss' }).click();
  expect(shownText()).toBeNull();
  await load(weekend);
  expect(shownText()).toBeNull();
  await load({ ...weekend, date: '2026-06-14' });
  await expect.poll(shownText).toContain('Weekend');
});
