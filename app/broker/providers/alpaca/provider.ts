import { setTimeout } from 'node:timers/promises';
import type { BrokerHealth } from '../../../shared/broker-records';
import { readBrokerMeta } from '../../broker-meta';
import type { BrokerAccount, BrokerConfig, BrokerProvider } from '../../types';
import { createAlpacaAccount, type AlpacaAccountOptions } from './account';

/** The user's Alpaca account, paper or live depending on the settings. */
export class AlpacaBrokerProvider implements BrokerProvider {
  readonly id = 'alpaca';
  readonly label = 'Alpaca';
  /** By their settings. */
  private readonly accounts = new Map<string, ReturnType<typeof createAlpacaAccount>>();
  private readonly options: Omit<AlpacaAccountOptions, 'access' | 'meta'>;

  constructor({
    timeoutMs = 15_000,
    now = Date.now,
    wait = setTimeout,
  }: Partial<Omit<AlpacaAccountOptions, 'access' | 'meta'>> = {}) {
    this.options = { timeoutMs, now, wait };
  }

  health(config: BrokerConfig): BrokerHealth {
    const { missingCredentials, baseUrl, liveTradingAcknowledged } = config.alpaca;
    const configured = missingCredentials.length === 0;
    const meta = readBrokerMeta(this.id, config);
    return {
      id: this.id,
      label: meta.brokerLabel,
      configured,
      available: configured,
      operational: configured,
      missingCredentials,
      status: configured ? 'ok' : 'missing_credentials',
      error: configured ? null : `Missing ${missingCredentials.join(', ')}`,
      errorAt: null,
      ...meta,
      active: config.activeBroker === this.id,
      baseUrl,
      liveTradingAcknowledged,
    };
  }

  /** The keys belong to one account, also while its number can't be read. */
  async openAccount(config: BrokerConfig): Promise<BrokerAccount> {
    const key = JSON.stringify(config.alpaca);
    let account = this.accounts.get(key);
    if (!account) {
      const meta = readBrokerMeta(this.id, config);
      account = createAlpacaAccount({ ...this.options, access: config.alpaca, meta });
      this.accounts.set(key, account);
    }
    return { broker: this.id, accountKey: await account.findNumber(), ...account };
  }
}
