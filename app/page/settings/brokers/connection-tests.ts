/** Tests a broker with the displayed values. Unlike the wizard's tests, these save nothing. */
import type { TradingMode } from '../../../shared/onboarding';
import type { Translate } from '../../foundation/i18n';
import {
  alpacaFailureText,
  formatPortErrors,
  postAlpacaTest,
  postIbTest,
} from '../../foundation/onboarding';
import type { SettingValues } from '../types';

/**
 * Sent with every IB test; no setting changes it.
 */
const IB_TEST_CLIENT_ID = 7;

/**
 * `signal` cancels the request, and `t` translates the texts that end up in the result.
 */
export interface TestInput {
  values: SettingValues;
  signal: AbortSignal;
  t: Translate;
}

/**
 * Failures that a broker test recognizes are returned with `passed` false. A rejected request
 * isn't caught here; useConnectionTest turns it into the same shape.
 */
export interface TestResult {
  passed: boolean;
  detail: string;
  /** The error of each IB port, one per line. */
  portErrors?: string;
  /** Shows whether the IB account is paper or live. */
  sample?: string | undefined;
  /** What still prevents live orders. */
  caution?: string;
  /** Settings detected by the test, to be applied as unsaved edits. */
  found?: SettingValues;
}

/**
 * Only the exact text 'live' selects live trading. A missing, empty or unknown value counts as
 * paper.
 */
export const alpacaMode = (values: SettingValues): TradingMode =>
  values['ALPACA_TRADING_MODE'] === 'live' ? 'live' : 'paper';

/**
 * Joins the parts that are known: 'port 4002' and 35 give 'port 4002 · 35 ms'. Comparing with
 * undefined keeps a latency of 0, and with neither part the text is empty, which the card leaves
 * out.
 */
function describePass(subject: string | undefined, latencyMs: number | undefined): string {
  return [subject, latencyMs !== undefined && `${latencyMs} ms`].filter(Boolean).join(' · ');
}

async function testIb({ values, signal, t }: TestInput): Promise<TestResult> {
  // Reads leading digits, so '4002x' gives 4002. An empty or non-numeric text gives NaN, and the
  // request then carries no port at all.
  const typedPort = Number.parseInt(values['IB_PORT'] ?? '', 10);
  const request = {
    host: values['IB_HOST']?.trim() || '127.0.0.1',
    ...(!Number.isNaN(typedPort) && { port: typedPort }),
    clientId: IB_TEST_CLIENT_ID,
    persist: false,
  };
  const { success, error, port, latencyMs, sample, isReadOnly } = await postIbTest(request, signal);
  if (!success) {
    const detail = t('settings.connection.ibRunFirst');
    return { passed: false, detail, portErrors: formatPortErrors(error) };
  }
  // `found` proposes an edit only if the reported port differs from the typed text: '4001' typed
  // and 4002 reported gives IB_PORT '4002'. An equal or missing port gives an empty object, so the
  // form stays untouched.
  return {
    passed: true,
    detail: describePass(port ? `port ${port}` : undefined, latencyMs),
    sample,
    ...(isReadOnly && { caution: t('IB_READ_ONLY') }),
    found: port && String(port) !== values['IB_PORT'] ? { IB_PORT: String(port) } : {},
  };
}

async function testAlpaca({ values, signal, t }: TestInput): Promise<TestResult> {
  const apiKey = values['ALPACA_API_KEY_ID']?.trim();
  const secretKey = values['ALPACA_API_SECRET_KEY']?.trim();
  // Values were trimmed above, so a key of spaces counts as missing too, and no request is sent.
  if (!apiKey || !secretKey) {
    return { passed: false, detail: t('settings.connection.alpacaEnterFirst') };
  }
  const reply = await postAlpacaTest(
    { apiKey, secretKey, mode: alpacaMode(values), persist: false },
    signal,
  );
  if (!reply.success) return { passed: false, detail: alpacaFailureText(t, reply) };
  const passed = { passed: true, detail: describePass(reply.accountId, reply.latencyMs) };
  // Live mode without the acknowledgement still passes, since the connection works; the result
  // only gains a caution naming the setting.
  if (alpacaMode(values) === 'paper' || values['ALPACA_LIVE_TRADING_ACK'] === 'true') return passed;
  const setting = t('settings.field.ALPACA_LIVE_TRADING_ACK.label');
  return { ...passed, caution: t('onboarding.connect.alpaca.liveOrdersWait', { setting }) };
}

/** Each broker's test, and the settings that it reads. */
export const connectionTests = {
  ib: { run: testIb, keys: ['IB_HOST', 'IB_PORT'] },
  alpaca: {
    run: testAlpaca,
    keys: [
      'ALPACA_API_KEY_ID',
      'ALPACA_API_SECRET_KEY',
      'ALPACA_TRADING_MODE',
      'ALPACA_LIVE_TRADING_ACK',
    ],
  },
};
