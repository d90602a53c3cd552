/**
 * The broker tests of the connect step. A test changes no setting; "Continue" repeats the passed one
 * and saves it. One runs at a time.
 */
import { requestErrorText } from '../../foundation/api';
import { translateCodedText, type Translate } from '../../foundation/i18n';
import {
  alpacaFailureText,
  formatPortErrors,
  getOnboardingState,
  postAlpacaTest,
  postIbTest,
  setAlpacaConnection,
  setIbConnection,
  updateOnboardingState,
} from '../../foundation/onboarding';
import { resetOtherConnections } from '../broker-status';
import { trackOnboardingAction } from '../track-action';

const setConnection = { alpaca: setAlpacaConnection, ib: setIbConnection };

let runningTest: AbortController | undefined;

/**
 * Aborts the running test, so that the server saves nothing, and resets an unsaved "ok", also one
 * from before a restart.
 */
export function cancelConnectionTest(): void {
  runningTest?.abort();
  for (const broker of ['alpaca', 'ib'] as const) {
    const { status, isSaved } = getOnboardingState()[broker].connection;
    if (status === 'verifying' || (status === 'ok' && !isSaved)) setConnection[broker]('idle');
  }
}

interface Failure {
  error?: string;
  details?: string;
}

interface ConnectionTest<Reply> {
  broker: keyof typeof setConnection;
  /** Saves the broker after the test. */
  persist: boolean;
  send: (signal: AbortSignal) => Promise<Reply>;
  onPassed: (reply: Reply) => void;
  onRefused: (reply: Reply) => Failure;
  /** The fallback for a failed request without a message. */
  unreachable: string;
}

/** Returns whether the test has passed and, if requested, saved the broker. */
async function runTest<Reply extends { success: boolean; persisted: boolean }>(
  { broker, persist, send, onPassed, onRefused, unreachable }: ConnectionTest<Reply>,
  t: Translate,
): Promise<boolean> {
  cancelConnectionTest();
  const { signal } = (runningTest = new AbortController());
  const track = (status: string) =>
    trackOnboardingAction('connection_test', 'connect', { broker, status });
  function fail(failure: Failure): false {
    setConnection[broker]('hard_fail', failure);
    track('hard_fail');
    return false;
  }

  track('verifying');
  setConnection[broker]('verifying', { isSaving: persist });
  try {
    const reply = await send(signal);
    if (!reply.success) return fail(onRefused(reply));
    // Another account responded, or a later choice was saved first.
    if (persist && !reply.persisted) return fail({ error: t('onboarding.connect.notSaved') });
    if (persist) resetOtherConnections(broker);
    onPassed(reply);
    track('ok');
    return true;
  } catch (failure) {
    return (
      !signal.aborted &&
      fail({ error: translateCodedText(t, requestErrorText(failure, unreachable)) })
    );
  }
}

export function runAlpacaConnectionTest(t: Translate, { persist = false } = {}): Promise<boolean> {
  const { apiKey, secretKey, mode } = getOnboardingState().alpaca;
  return runTest(
    {
      broker: 'alpaca',
      persist,
      send: (signal) => postAlpacaTest({ apiKey, secretKey, mode, persist }, signal),
      onPassed: ({ latencyMs, accountId }) =>
        setAlpacaConnection('ok', { latencyMs, accountId, isSaved: persist }),
      onRefused: (reply) => ({ error: alpacaFailureText(t, reply) }),
      unreachable: t('onboarding.connect.alpaca.connectError'),
    },
    t,
  );
}

export function runIbConnectionTest(t: Translate, { persist = false } = {}): Promise<boolean> {
  const { host, port, clientId, connection } = getOnboardingState().ib;
  const shown = persist ? { sample: connection.sample } : {};
  return runTest(
    {
      broker: 'ib',
      persist,
      send: (signal) => postIbTest({ host, port, clientId, persist, ...shown }, signal),
      onPassed({ port: foundPort, latencyMs, sample, isReadOnly }) {
        updateOnboardingState(({ ib }) => ({ ib: { ...ib, port: foundPort || ib.port } }));
        setIbConnection('ok', { latencyMs, sample, isReadOnly, isSaved: persist });
      },
      // The panel begins with the solution, since the ports' errors mean little to a newcomer.
      onRefused: ({ error }) => ({ details: formatPortErrors(error) }),
      unreachable: t('onboarding.connect.ib.connectError'),
    },
    t,
  );
}
