/*
 * Turns the latest broker report and poll error into two short statuses, one for the connection
 * and one for the account mode. Both first handle a missing report, then look up the active
 * broker, then check that it is configured; the first check that fails decides the result. Neither
 * keeps state, so the caller must pass the last good report again after a failed poll.
 */
import type { BrokerHealth, BrokerStatusReport } from '../../../shared/broker-records';
import { translateCodedText, type Translate } from '../i18n';
import { clampStatusDetail, summaryOf, type StatusSummary } from './status-summary';

function findActiveBroker({ providers, activeBroker }: BrokerStatusReport): BrokerHealth | null {
  // The id named by the report wins over a provider's own `active` flag, which counts only when no
  // provider has that id.
  return (
    providers.find(({ id }) => id === activeBroker) ??
    providers.find(({ active }) => active) ??
    null
  );
}

/**
 * `||` rather than `??`, so that an empty label also falls through to the next name.
 */
const brokerName = ({ brokerLabel, label, id }: BrokerHealth): string => brokerLabel || label || id;

function describeNotConnected(
  summary: ReturnType<typeof summaryOf>,
  name: string,
  t: Translate,
): StatusSummary {
  const detail = t('layout.connectInSettings', { name });
  // The path makes the readout a link to the settings, where the broker can be connected.
  return { ...summary(t('layout.notConfigured'), detail, 'offline', name), path: '/settings' };
}

/**
 * Summarizes whether orders reach the broker. The report is the latest successful one; the error is
 * that of the latest poll, if it failed.
 */
export function summarizeBrokerStatus(
  report: BrokerStatusReport | null,
  error: string | null,
  t: Translate,
): StatusSummary {
  const summary = summaryOf('broker');
  if (!report) {
    if (!error) return summary(t('layout.checking'), t('layout.readingBrokerRoute'), 'checking');
    const detail = clampStatusDetail(error, t('layout.brokerStatusUnavailable'));
    return summary(t('layout.apiOffline'), detail, 'offline');
  }
  const broker = findActiveBroker(report);
  if (!broker) {
    const detail = `Active route: ${report.activeBroker || 'unknown'}`;
    return summary(t('layout.routeMissing'), detail, 'warning');
  }
  const name = brokerName(broker);
  if (!broker.configured) {
    return describeNotConnected(summary, name, t);
  }
  // The coded text is preferred over the raw error. With neither, the reason is empty and the
  // details below use their fallback text.
  const reason = translateCodedText(t, broker.errorText ?? broker.error ?? '');
  // Checked before `available`: a broker that is neither operational nor available shows as
  // degraded, not as unavailable.
  if (!broker.operational) {
    const detail = clampStatusDetail(reason, t('layout.notReady', { name }));
    return summary(t('layout.degraded'), detail, 'warning');
  }
  if (!broker.available) {
    const detail = clampStatusDetail(reason, t('layout.isUnavailable', { name }));
    return summary(t('layout.unavailable'), detail, 'offline');
  }
  // An error beside a report means that only the latest poll failed, so the old result stays but
  // is marked stale.
  return error
    ? summary(t('layout.stale'), clampStatusDetail(error, name), 'warning')
    : summary(t('layout.connected'), name, 'online');
}

/**
 * Summarizes the account mode: live, paper, simulation or not connected yet. Keeps the last known
 * one until a new report arrives.
 */
export function summarizeAccountMode(
  report: BrokerStatusReport | null,
  error: string | null,
  t: Translate,
): StatusSummary {
  const summary = summaryOf('account');
  if (!report) {
    // Without a report the mode is unknown rather than offline, and the error text itself is left
    // to the broker status.
    return error
      ? summary(t('layout.unknown'), t('layout.brokerStatusUnavailable'), 'checking')
      : summary(t('layout.checking'), t('layout.readingAccountMode'), 'checking');
  }
  const broker = findActiveBroker(report);
  if (!broker) {
    return summary(t('layout.unknown'), `Route: ${report.activeBroker || 'unknown'}`, 'warning');
  }
  const name = brokerName(broker);
  if (!broker.configured) {
    return describeNotConnected(summary, name, t);
  }
  // The broker's name would only repeat the mode.
  if (broker.tradingMode === 'simulation') return summary(t('layout.simulation'), name, 'online');
  // Either flag is enough for paper, so live is shown only when both the broker and the report
  // deny it. The name is also passed as the provider, which the readout shows before the mode.
  return broker.paper || report.paper
    ? summary(t('layout.paper'), name, 'paper', name)
    : summary(t('layout.live'), name, 'live', name);
}
