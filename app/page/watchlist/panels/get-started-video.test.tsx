import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { buildSettings } from '../../foundation/build-settings';
import { I18nProvider } from '../../foundation/i18n';
import { GetStartedVideo } from './get-started-video';

const offerKey = 'nimbrel.onboarding.getStartedVideo.pending';
let root: Root;

function visit() {
  root = createRoot(document.body.appendChild(document.createElement('div')));
  flushSync(() =>
    root.render(
      <I18nProvider>
        <GetStartedVideo />
      </I18nProvider>,
    ),
  );
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  buildSettings.getStartedVideo = 'about:blank';
  sessionStorage.setItem(offerKey, '1');
});
afterEach(() => {
  root.unmount();
  vi.useRealTimers();
  document.body.replaceChildren();
  sessionStorage.clear();
});

const card = page.getByRole('region', { name: 'Nimbrel Get Started' });

it('isn’t offered before the screen has been open for seven seconds', async () => {
  visit();
  vi.advanceTimersByTime(6_900);
  root.unmount();
  visit();
  vi.advanceTimersByTime(6_900);
  vi.useRealTimers();
  expect(card.query()).toBeNull();
  expect(sessionStorage.getItem(offerKey)).toBe('1');
});

it('is first a card, then a dialog, and gone once closed', async () => {
  visit();
  vi.advanceTimersByTime(7_000);
  vi.useRealTimers();
  await card.getByRole('button', { name: 'Watch video' }).click();
  expect(sessionStorage.getItem(offerKey)).toBeNull();
  const dialog = page.getByRole('dialog', { name: 'Nimbrel Get Started' });
  await expect.element(dialog.getByTitle('Nimbrel Get Started')).toBeVisible();
  expect(card.query()).toBeNull();
  await dialog.getByRole('button', { name: 'Done' }).click();
  await expect.element(dialog).not.toBeInTheDocument();
  expect(card.query()).toBeNull();
});

it('is never offered if the build has no video', () => {
  buildSettings.getStartedVideo = undefined;
  visit();
  vi.advanceTimersByTime(8_000);
  expect(sessionStorage.getItem(offerKey)).toBe('1');
});
