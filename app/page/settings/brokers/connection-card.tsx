/*
 * Shows the connection panel of one broker: a heading with badges, links to the broker's pages, a
 * test button and the outcome of the last test. useConnectionTest runs the test on the displayed
 * values and supplies the busy flag and the result, so the card holds no state itself. The mode
 * badge and the dashboard link follow the displayed values, whereas the status badge follows
 * `status`, so the two can differ while edits are unsaved.
 */
import { Download, ExternalLink, Zap } from 'lucide-react';
import type { BrokerHealth } from '../../../shared/broker-records';
import { BrokerMark } from '../../foundation/brand/broker-mark';
import { useI18n, WrittenText } from '../../foundation/i18n';
import { IbAccountBadge, openBrokerLink } from '../../foundation/onboarding';
import { Badge, Button, ResultLine } from '../../foundation/ui';
import { GroupHeading } from '../view/group-heading';
import { alpacaMode, type TestResult } from './connection-tests';
import { BrokerStatusBadge } from './status-badge';
import { useConnectionTest, type ConnectionTestOptions } from './use-connection-test';

/**
 * `isLive` matters for Alpaca only; the IB branch returns before it is read.
 */
function BrokerLinks({ broker, isLive }: { broker: 'ib' | 'alpaca'; isLive: boolean }) {
  const { t } = useI18n();
  if (broker === 'ib') {
    return (
      <Button icon={<Download size={14} />} onClick={() => openBrokerLink('ibGatewayDownload')}>
        {t('settings.connection.ibDownload')}
      </Button>
    );
  }
  const icon = <ExternalLink size={14} />;
  // Paper and live have separate link targets, so the button follows the mode displayed in the
  // form, saved or not.
  const dashboard = isLive ? 'alpacaLiveDashboard' : 'alpacaDashboard';
  return (
    <>
      <Button icon={icon} onClick={() => openBrokerLink('alpacaSignUp')}>
        {t('settings.connection.alpacaSignup')}
      </Button>
      <Button icon={icon} onClick={() => openBrokerLink(dashboard)}>
        {t('settings.connection.alpacaDashboard')}
      </Button>
    </>
  );
}

/**
 * The line below the verdict depends on the outcome: a pass shows the next steps, a failure the
 * errors of the ports. A caution is therefore visible only after a pass.
 */
function TestOutcome({ passed, detail, portErrors, sample, caution }: TestResult) {
  const { t } = useI18n();
  // The save hint comes first because a test stores nothing. Without a caution, the filter drops
  // the undefined entry and the text stays a single line.
  const nextSteps = [t('settings.connection.saveHint'), caution].filter(Boolean).join('\n');
  const verdict = t(passed ? 'settings.connection.ok' : 'settings.connection.failed');
  return (
    <ResultLine
      isBoxed
      result={passed ? 'passed' : 'failed'}
      text={
        <>
          <strong className="font-semibold">{verdict}</strong>
          {detail && (
            <>
              {' · '}
              <WrittenText>{detail}</WrittenText>
            </>
          )}
        </>
      }
      detail={passed ? nextSteps : portErrors}
    >
      <IbAccountBadge sample={sample} />
    </ResultLine>
  );
}

/**
 * Everything except `status` is handed to useConnectionTest unchanged.
 */
interface ConnectionCardProps extends ConnectionTestOptions {
  /**
   * Undefined until a status is known; the mode badge is then left out as well.
   */
  status: BrokerHealth | undefined;
}

export function BrokerConnectionCard({ status, ...options }: ConnectionCardProps) {
  const { t } = useI18n();
  const { isVerifying, result, test } = useConnectionTest(options);
  const { broker, values } = options;
  // Computed for IB too, where it shows nowhere: the mode badge requires Alpaca, and BrokerLinks
  // ignores the mode for IB.
  const mode = alpacaMode(values);
  return (
    <div className="space-y-3 rounded-md border border-line-strong bg-page p-4">
      <GroupHeading
        icon={<BrokerMark broker={broker} size={32} />}
        title={t(`settings.value.broker.${broker}`)}
        description={t(`settings.connection.${broker}Help`)}
      >
        {broker === 'alpaca' && status?.configured && (
          <Badge tone={mode === 'live' ? 'warn' : 'closed'}>
            {t(`settings.connection.${mode}`)}
          </Badge>
        )}
        <BrokerStatusBadge status={status} />
      </GroupHeading>
      <div className="flex flex-wrap gap-2">
        <BrokerLinks broker={broker} isLive={mode === 'live'} />
        <Button
          icon={<Zap size={14} />}
          busy={isVerifying}
          onClick={() => void test()}
          className="text-accent!"
        >
          {t(isVerifying ? 'settings.connection.testing' : 'settings.connection.test')}
        </Button>
      </div>
      {result && <TestOutcome {...result} />}
    </div>
  );
}
