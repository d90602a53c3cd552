/** The broker tests of the connect step. A passed test is saved by the server; one runs at a time. */
import { requestErrorMessage } from '../../foundation/api';
import type { Translate } from '../../foundation/i18n';
import {
  getOnboardingState,
  postAlpacaTest,
  postIbTest,
  setAlpacaConnection,
  setIbConnection,
  updateOnboardingState,
} from '../../foundation/onboarding';
import { noteBrokerSaved } from '../broker-status';
import { trackOnboardingAction } from '../track-action';

const setConnection = { alpaca: setAlpacaConnection, ib: setIbConnection };

let runningTest: AbortController | undefined;

/** Aborts the running test, so that the server saves nothing. Also clears a restored "verifying". */
export function giveUpConnectionTest(): void {
  runningTest?.abort();
  for (const broker of ['alpaca', 'ib'] as const) {
    const { status } = getOnboardingState()[broker].connection;
    if (status === 'verifying') setConnection[broker]('idle');
  }
}

interface ConnectionTest<Reply> {
  broker: keyof typeof setConnection;
  send: (signal: AbortSignal) => Promise<Reply>;
  onSaved: (reply: Reply) => void;
  /** For a refusal, and for a failed request, that come without a text. */
  fallbacks: { refused: string; unreachable: string };
}

async function runTest<Reply extends { success: boolean; persisted: boolean; error?: string }>(
  { broker, send, onSaved, fallbacks }: ConnectionTest<Reply>,
  t: Translate,
): Promise<void> {
  giveUpConnectionTest();
  const { signal } = (runningTest = new AbortController());
  const track = (status: string) =>
    trackOnboardingAction('connection_test', 'connect', { broker, status });
  function fail(error: string): void {
    setConnection[broker]('hard_fail', { error });
    track('hard_fail');
  }

  track('verifying');
  setConnection[broker]('verifying');
  try {
    const reply = await send(signal);
    if (!reply.success) return fail(reply.error || fallbacks.refused);
    // A later choice was saved first: this broker is not the one in use.
    if (!reply.persisted) return fail(t('onboarding.connect.notSaved'));
    noteBrokerSaved(broker);
    onSaved(reply);
    track('ok');
  } catch (failure) {
    if (!signal.aborted) fail(requestErrorMessage(failure, fallbacks.unreachable));
  }
}

export function runAlpacaConnectionTest(t: Translate): Promise<void> {
  const { apiKey, secretKey, mode } = getOnboardingState().alpaca;
  return runTest(
    {
      broker: 'alpaca',
      send: (signal) => postAlpacaTest({ apiKey, secretKey, mode, persist: true }, signal),
      onSaved: ({ latencyMs, accountId }) => setAlpacaConnection('ok', { latencyMs, accountId }),
      fallbacks: {
        refused: t('onboarding.connect.alpaca.invalidCredentials'),
        unreachable: t('onboarding.connect.alpaca.connectError'),
      },
    },
    t,
  );
}

export function runIbConnectionTest(t: Translate): Promise<void> {
  const { host, port, clientId } = getOnboardingState().ib;
  const unreachable = t('onboarding.connect.ib.connectError');
  return runTest(
    {
      broker: 'ib',
      send: (signal) => postIbTest({ host, port, clientId, persist: true }, signal),
      onSaved({ port: foundPort, latencyMs, sample }) {
        updateOnboardingState(({ ib }) => ({ ib: { ...ib, port: foundPort || ib.port } }));
        setIbConnection('ok', { latencyMs, sample });
      },
      fallbacks: { refused: unreachable, unreachable },
    },
    t,
  );
}
