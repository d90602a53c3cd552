import { useEffect, useState } from 'react';
import type { BrokerId, BrokerMeta } from '../../../shared/broker-records';
import { tradingApi } from '../../foundation/api';

/** The account that orders go to, and whether it is paper or live. */
export interface TradingAccount {
  broker: BrokerId;
  label: string;
  /** Null when unknown. */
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
   * Re-reads the account, since settings may have changed in another window. Returns and displays
   * the new account if it differs from the displayed one; otherwise returns null.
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
