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

  constructor(private readonly options: AlpacaAccountOptions = {}) {}

  health(config: BrokerConfig): BrokerHealth {
    const { baseUrl, liveTradingAcknowledged } = config.alpaca;
    return describeHealth(this.id, config, { baseUrl, liveTradingAcknowledged });
  }

  /** The keys belong to one account, also while its number can't be read. */
  async openAccount(config: BrokerConfig): Promise<BrokerAccount> {
    const key = JSON.stringify(config.alpaca);
    const account = this.accounts.get(key) ?? createAlpacaAccount(config.alpaca, this.options);
    this.accounts.set(key, account);
    const accountKey = await account.findNumber();
    return createBrokerAccount(readBrokerMeta(this.id, config), { accountKey, ...account });
  }
}
