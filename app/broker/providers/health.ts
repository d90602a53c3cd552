import type { BrokerHealth, BrokerId } from '../../shared/broker-records';
import { readBrokerMeta } from '../broker-meta';
import type { BrokerConfig } from '../types';

/** Returns the health of a broker that works once its settings are complete. */
export function describeHealth(
  id: BrokerId,
  config: BrokerConfig,
  details?: Partial<BrokerHealth>,
): BrokerHealth {
  const missingCredentials = id === 'simulation' ? [] : config[id].missingCredentials;
  const isConfigured = missingCredentials.length === 0;
  const meta = readBrokerMeta(id, config);
  return {
    id,
    label: meta.brokerLabel,
    configured: isConfigured,
    available: isConfigured,
    operational: isConfigured,
    missingCredentials,
    status: isConfigured ? 'ok' : 'missing_credentials',
    error: isConfigured ? null : `Missing ${missingCredentials.join(', ')}`,
    errorAt: null,
    active: config.activeBroker === id,
    ...meta,
    ...details,
  };
}
