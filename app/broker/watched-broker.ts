import { UnansweredError } from '../shared/errors';
import type { Protection } from './protection';
import type { BrokerConfig, BrokerProvider } from './types';

export type ProtectionWatch = Pick<
  Protection,
  'followOrders' | 'followPositions' | 'followSubmission' | 'displace'
>;

/**
 * Adds to a broker's replies which account they are about, and shows them to the list of protective
 * exits.
 */
export function watchBroker(provider: BrokerProvider, protection: ProtectionWatch): BrokerProvider {
  const identify = (config: BrokerConfig) => provider.identify(config).catch(() => null);

  async function name<Reply extends object>(
    reading: Promise<Reply>,
    config: BrokerConfig,
  ): Promise<Reply> {
    const [reply, accountKey] = await Promise.all([reading, identify(config)]);
    return accountKey === null ? reply : { ...reply, accountKey };
  }

  const getDailyTrades = async (config: BrokerConfig) =>
    protection.followOrders(await name(provider.getDailyTrades(config), config));

  return {
    id: provider.id,
    label: provider.label,
    health: (config) => provider.health(config),
    identify,
    getOrders: (config) => name(provider.getOrders(config), config),
    getDailyTrades,
    async getPositions(config) {
      const reply = await name(provider.getPositions(config), config);
      protection.followPositions(reply);
      return reply;
    },
    async submitOrder(payload, config) {
      const follow = protection.followSubmission(payload);
      try {
        const result = await name(provider.submitOrder(payload, config), config);
        follow(result);
        return result;
      } catch (error) {
        // The order may be open, and perhaps nobody else looks before its stop-loss ends.
        if (error instanceof UnansweredError) void getDailyTrades(config).catch(() => undefined);
        throw error;
      }
    },
    cancelOrder: (orderId, config) => provider.cancelOrder(orderId, config),
    modifyOrder: (orderId, change, config) => provider.modifyOrder(orderId, change, config),
  };
}
