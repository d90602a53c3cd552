/*
 * Runs the real frame in a browser against a stubbed `fetch`, and follows the server from ready to
 * lost and back. Time is moved by hand, so that the health checks come when the test wants them.
 */
import '../styles.css';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { MemoryRouter } from 'react-router';
import { afterEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { FirebaseAuthProvider } from '../foundation/auth';
import { I18nProvider } from '../foundation/i18n';
import { WorkspaceFrame } from './workspace-frame';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  localStorage.clear();
});

it('shows a lost server and its return, in the chosen language', async () => {
  // Just the two timer functions are faked, as the pauses between checks depend on them;
  // `performance.now` stays real.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Builds a new response for each call, because a body can be read only once.
  const healthy = () => Response.json({ success: true, service: 'Nimbrel' });
  const answer = vi.fn(async () => healthy());
  vi.stubGlobal('fetch', answer);
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  flushSync(() =>
    root.render(
      <MemoryRouter>
        <I18nProvider>
          <FirebaseAuthProvider>
            <WorkspaceFrame>{null}</WorkspaceFrame>
          </FirebaseAuthProvider>
        </I18nProvider>
      </MemoryRouter>,
    ),
  );
  const status = page.getByRole('banner').getByRole('status');
  await expect.element(status).toHaveTextContent('Local server: Ready');

  // Something else took the port: it answers, but isn't our server.
  answer.mockImplementation(async () => new Response('<!doctype html>'));
  // Five seconds is the pause after a good answer, so this sets off the next check. HTML fails to
  // parse as JSON, which counts as lost.
  await vi.advanceTimersByTimeAsync(5_000);
  await expect.element(status).toHaveTextContent('Not answering');
  await page.getByLabelText('Language').selectOptions('HE');
  await expect.element(status).toHaveTextContent('אינו עונה');

  answer.mockImplementation(async () => healthy());
  // Enough for the 1.5-second pause of a lost server but not for the 5-second one, so this also
  // proves that checks come faster while it's lost.
  await vi.advanceTimersByTimeAsync(2_000);
  await expect.element(page.getByText('השרת עונה שוב')).toBeVisible();
  root.unmount();
});
