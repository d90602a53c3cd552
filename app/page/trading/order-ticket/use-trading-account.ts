import { useEffect, useState } from 'react';
import type { BrokerId, BrokerMeta } from '../../../shared/broker-records';
import { tradingApi } from '../../foundation/api';

/** Where an order goes, and whether real money is behind it. */
export interface TradingAccount {
  broker: BrokerId;
  label: string;
  /** Null when nobody could say. */
  kind: BrokerMeta['tradingMode'] | null;
}

const unknownAccount: TradingAccount = { broker: 'ib', label: 'Interactive Brokers', kind: null };

async function readAccount(): Promise<TradingAccount> {
  const { activeBroker, tradingMode, providers } = await tradingApi.getBrokerStatus();
  const provider = providers.find(({ id }) => id === activeBroker);
  const label = provider?.brokerLabel || provider?.label || activeBroker;
  return { broker: activeBroker, label, kind: tradingMode };
}

export function useTradingAccount() {
  const [account, setAccount] = useState(unknownAccount);

  useEffect(() => {
    let isShown = true;
    const show = (read: TradingAccount) => {
      if (isShown) setAccount(read);
    };
    readAccount().then(show, () => show(unknownAccount));
    return () => {
      isShown = false;
    };
  }, []);

  /**
   * The settings may have changed since the ticket was opened, in another window for example.
   * Answers the new account when it isn't the one in sight, which it then is.
   */
  async function findChange(): Promise<TradingAccount | null> {
    const current = await readAccount().catch((error: unknown) => {
      if (account.kind === null) return account;
      throw error;
    });
    if (current.label === account.label && current.kind === account.kind) return null;
    setAccount(current);
    return current;
  }

  return { account, findChange };
}
