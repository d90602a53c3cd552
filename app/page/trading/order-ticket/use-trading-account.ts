import { useEffect, useState } from 'react';
import { isSameAccount } from '../../../shared/account-names';
import type { AccountName, BrokerId, BrokerMeta } from '../../../shared/broker-records';
import { serverLink, tradingApi } from '../../foundation/api';
import { useStore, type Store } from '../../foundation/store';
import type { Tickets } from './tickets';

/** The account that orders go to, and whether it is paper or live. */
export interface TradingAccount {
  broker: BrokerId;
  label: string;
  /** Null when unknown. */
  kind: BrokerMeta['tradingMode'] | 'notConfigured' | null;
}

/** How often an account that can't take the order is polled: the user may choose another one. */
const RETRY_MS = 10_000;

/** Returns what an order names: the ticket's account, which the shown positions may tell more of. */
export function nameTradingAccount(
  { broker, kind }: TradingAccount,
  shown: AccountName | undefined,
): AccountName | undefined {
  if (!kind || kind === 'notConfigured') return undefined;
  const account = { broker, tradingMode: kind };
  return shown && isSameAccount(account, shown) ? shown : account;
}

const unknownAccount: TradingAccount = { broker: 'ib', label: 'Interactive Brokers', kind: null };

async function readAccount(): Promise<TradingAccount> {
  const { activeBroker, tradingMode, providers } = await tradingApi.getBrokerStatus();
  const provider = providers.find(({ id }) => id === activeBroker);
  const label = provider?.brokerLabel || provider?.label || activeBroker;
  const kind = provider?.configured === false ? 'notConfigured' : tradingMode;
  return { broker: activeBroker, label, kind };
}

/** `takesOrder` tells whether a broker can execute the order on the ticket. */
export function useTradingAccount(
  tickets: Store<Tickets>,
  takesOrder: (broker: BrokerId) => boolean,
) {
  // Until it has been read, the last one, so that the ticket doesn't flicker whenever it opens.
  const account = useStore(tickets, (state) => state.account) ?? unknownAccount;
  const [isRead, setIsRead] = useState(false);
  const isReady = account.kind !== null && account.kind !== 'notConfigured';
  const isAwaited = !isRead || !isReady || !takesOrder(account.broker);
  const isServerAway = useStore(serverLink, ({ isUnreachable }) => isUnreachable);

  // A known account changes under the user's eyes only when an order is held back for it.
  useEffect(() => {
    if (!isAwaited || isServerAway) return;
    let isCurrent = true;
    const read = () =>
      readAccount().then(
        (found) => {
          if (!isCurrent) return;
          tickets.set({ account: found });
          setIsRead(true);
        },
        () => {}, // is read again
      );
    void read();
    const timer = setInterval(() => void read(), RETRY_MS);
    return () => {
      isCurrent = false;
      clearInterval(timer);
    };
  }, [isAwaited, isServerAway, tickets]);

  /**
   * Re-reads the account, since settings may have changed, perhaps in another window. Returns and displays it
   * if it isn't the one for which the order was prepared, by default the displayed one; else returns null.
   */
  async function findChange(prepared: TradingAccount | null): Promise<TradingAccount | null> {
    const current = await readAccount().catch((error: unknown) => {
      if (account.kind === null) return account;
      throw error;
    });
    const { label, kind } = prepared ?? account;
    if (current.label === label && current.kind === kind) return null;
    tickets.set({ account: current });
    return current;
  }

  return { account, findChange };
}
