import { setTimeout } from 'node:timers/promises';
import type { BrokerHealth } from '../../../shared/broker-records';
import { readBrokerMeta } from '../../broker-meta';
import type { BrokerAccount, BrokerConfig, BrokerProvider } from '../../types';
import { createBrokerAccount } from '../broker-account';
import { describeHealth } from '../health';
import { createAlpacaAccount, type AlpacaAccountOptions } from './account';

/** The user's Alpaca account, paper or live depending on the settings. */
export class AlpacaBrokerProvider implements BrokerProvider {
  readonly id = 'alpaca';
  readonly label = 'Alpaca';
  /** By their settings. */
  private readonly accounts = new Map<string, ReturnType<typeof createAlpacaAccount>>();
  private readonly options: Omit<AlpacaAccountOptions, 'access'>;

  constructor({
    timeoutMs = 15_000,
    now = Date.now,
    wait = setTimeout,
  }: Partial<Omit<AlpacaAccountOptions, 'access'>> = {}) {
    this.options = { timeoutMs, now, wait };
  }

  health(config: BrokerConfig): BrokerHealth {
    const { baseUrl, liveTradingAcknowledged } = config.alpaca;
    return describeHealth(this.id, config, { baseUrl, liveTradingAcknowledged });
  }

  /** The keys belong to one account, also while its number can't be read. */
  async openAccount(config: BrokerConfig): Promise<BrokerAccount> {
    const key = JSON.stringify(config.alpaca);
    let account = this.accounts.get(key);
    if (!account) {
      account = createAlpacaAccount({ ...this.options, access: config.alpaca });
      this.accounts.set(key, account);
    }
    const accountKey = await account.findNumber();
    return createBrokerAccount(readBrokerMeta(this.id, config), { accountKey, ...account });
  }
}
