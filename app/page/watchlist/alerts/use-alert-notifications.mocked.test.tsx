import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { playAlertTone } from './play-tone';
import { useAlertNotifications } from './use-alert-notifications';

vi.mock(import('./play-tone'), () => ({ playAlertTone: vi.fn() }));

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  vi.mocked(playAlertTone).mockClear();
});

const notice = ['SPY - LONG SIGNAL', 'Entry: $10.00 | Stop: $9.50 | TP1: $11.00 | R:R 2.0'];

test.each([
  ['enabled, window in the background', true, 'granted', false, [notice]],
  ['enabled, window focused', true, 'granted', true, []],
  ['permission denied', true, 'denied', false, []],
  ['disabled', false, 'granted', false, []],
])('notifies of a confirmed signal: %s', (_case, isEnabled, permission, hasFocus, expected) => {
  const shown: string[][] = [];
  class FakeNotification {
    static permission = permission;
    constructor(title: string, { body }: { body: string }) {
      shown.push([title, body]);
    }
    close() {}
  }
  vi.stubGlobal('Notification', FakeNotification);
  vi.spyOn(document, 'hasFocus').mockReturnValue(hasFocus);
  function Screen() {
    const options = { audioEnabled: isEnabled, browserNotificationsEnabled: isEnabled };
    const { notifyConfirmed } = useAlertNotifications(options);
    const signal = { side: 'LONG', entry: 10, stop: 9.5, tp1: 11, riskRewardRatio: 2 };
    return <button onClick={() => notifyConfirmed('SPY', signal)} />;
  }
  const container = document.createElement('div');
  const root = createRoot(container);
  flushSync(() => root.render(<Screen />));
  container.querySelector('button')!.click();
  root.unmount();
  expect(shown).toEqual(expected);
  expect(vi.mocked(playAlertTone).mock.calls).toEqual(isEnabled ? [['confirmed']] : []);
});
