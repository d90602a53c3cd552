import { ExternalLink, Eye, EyeOff, Info } from 'lucide-react';
import { useEffect, useId, useState, type SyntheticEvent } from 'react';
import type { TradingMode } from '../../../shared/onboarding';
import { useI18n } from '../../foundation/i18n';
import {
  openBrokerLink,
  tradingModes,
  updateOnboardingState,
  useOnboardingState,
  type AlpacaConnectionState,
  type OnboardingState,
} from '../../foundation/onboarding';
import { Button, IconButton, ResultLine, TextField } from '../../foundation/ui';
import { trackOnboardingAction } from '../track-action';
import { AlpacaSteps } from './alpaca-steps';
import { cancelConnectionTest, runAlpacaConnectionTest } from './connection-tests';

/** Any edit resets the last test's result. */
function edit(change: Partial<OnboardingState['alpaca']>): void {
  updateOnboardingState(({ alpaca }) => ({
    alpaca: { ...alpaca, ...change, connection: { status: 'idle' } },
  }));
}

interface ConnectionStatusLineProps {
  connection: AlpacaConnectionState;
  mode: TradingMode;
}

function ConnectionStatusLine({ connection, mode }: ConnectionStatusLineProps) {
  const { t } = useI18n();
  const { status, error } = connection;
  if (status === 'idle') return null;
  if (status === 'verifying') {
    return <ResultLine result="running" text={t('onboarding.connect.statusVerifying')} />;
  }
  if (status === 'ok') {
    const hints = [t('onboarding.connect.continueHint')];
    if (mode === 'live') {
      const setting = t('settings.field.ALPACA_LIVE_TRADING_ACK.label');
      hints.push(t('onboarding.connect.alpaca.liveOrdersWait', { setting }));
    }
    const text = t('onboarding.connect.statusOk');
    return <ResultLine result="passed" text={text} detail={hints.join('\n')} />;
  }
  return <ResultLine result="failed" text={error || t('onboarding.connect.statusError')} />;
}

function EnvironmentToggle({ mode, isLocked }: { mode: TradingMode; isLocked: boolean }) {
  const { t } = useI18n();
  const labelId = useId();
  function choose(chosen: TradingMode): void {
    if (chosen === mode) return;
    edit({ mode: chosen });
    trackOnboardingAction('select_trading_mode', 'connect');
  }
  return (
    <div role="group" aria-labelledby={labelId} className="flex items-center gap-1.5">
      <span id={labelId} className="me-1.5 flex items-center gap-1.5 text-sm font-medium text-soft">
        {t('onboarding.connect.alpaca.environmentLabel')}
        <Info size={13} className="text-muted" />
      </span>
      {tradingModes.map((one) => (
        <Button
          key={one}
          aria-pressed={one === mode}
          disabled={isLocked}
          onClick={() => choose(one)}
        >
          {t(`onboarding.connect.alpaca.${one === 'paper' ? 'envPaper' : 'envLive'}`)}
        </Button>
      ))}
    </div>
  );
}

export function AlpacaConnectForm() {
  const { t, textDir } = useI18n();
  const { apiKey, secretKey, mode, connection } = useOnboardingState().alpaca;
  const [showsSecret, setShowsSecret] = useState(false);
  const isTesting = connection.status === 'verifying';

  useEffect(() => {
    cancelConnectionTest();
    return cancelConnectionTest;
  }, []);

  function test(event: SyntheticEvent): void {
    event.preventDefault();
    void runAlpacaConnectionTest(t);
  }

  /** Disabled during the test, so that its result matches the displayed values. */
  const keyField = (value: string, endPadding?: string) =>
    ({
      value,
      readOnly: isTesting,
      spellCheck: false,
      autoComplete: 'off',
      style: {
        direction: value ? 'ltr' : textDir,
        [textDir === 'rtl' ? 'paddingLeft' : 'paddingRight']: endPadding,
      },
    }) as const;

  return (
    <div className="w-full rounded-lg border border-line-strong bg-card text-start">
      <AlpacaSteps />
      <form onSubmit={test} className="flex flex-col gap-3 p-5 pt-4">
        <div className="flex items-center justify-between">
          <h2 className="text-lg font-semibold">
            {t('onboarding.connect.alpaca.credentialsTitle')}
          </h2>
          <Button
            tone="quiet"
            size="small"
            icon={<ExternalLink size={13} />}
            onClick={() => openBrokerLink('alpacaSignUp')}
          >
            {t('onboarding.connect.alpaca.signupCta')}
          </Button>
        </div>
        <div className="grid gap-4 sm:grid-cols-2">
          <TextField
            {...keyField(apiKey)}
            label={t('onboarding.connect.alpaca.apiKeyLabel')}
            placeholder={t('onboarding.connect.alpaca.apiKeyPlaceholder')}
            onChange={(text) => edit({ apiKey: text })}
          />
          <div className="relative">
            <TextField
              {...keyField(secretKey, '2.25rem')}
              type={showsSecret ? 'text' : 'password'}
              label={t('onboarding.connect.alpaca.secretLabel')}
              placeholder={t('onboarding.connect.alpaca.secretPlaceholder')}
              onChange={(text) => edit({ secretKey: text })}
            />
            <IconButton
              size="small"
              label={t(`onboarding.connect.${showsSecret ? 'hideSecretKey' : 'showSecretKey'}`)}
              onClick={() => setShowsSecret(!showsSecret)}
              className="absolute end-1 bottom-1"
            >
              {showsSecret ? <EyeOff size={14} /> : <Eye size={14} />}
            </IconButton>
          </div>
        </div>
        <div className="mt-1 flex flex-wrap items-center justify-between gap-3">
          <EnvironmentToggle mode={mode} isLocked={isTesting} />
          <Button
            type="submit"
            tone={connection.status === 'ok' ? 'plain' : 'primary'}
            busy={isTesting}
            disabled={!apiKey.trim() || !secretKey.trim()}
          >
            {t(`onboarding.connect.alpaca.${isTesting ? 'testCtaBusy' : 'testCta'}`)}
          </Button>
        </div>
        <div className="min-h-5">
          <ConnectionStatusLine connection={connection} mode={mode} />
        </div>
      </form>
    </div>
  );
}
