/** The tickets of all symbols. They outlast their panel, and a reload of the page. */
import { createStore, readStoredText, writeStoredText, type Store } from '../../foundation/store';
import { clearOrder } from './prepare-order';
import type { Ticket, TicketChoices } from './ticket';
import { outdated } from './ticket-messages';
import type { TradingAccount } from './use-trading-account';

export interface Tickets {
  bySymbol: Readonly<Record<string, Ticket>>;
  /** The user's latest, for the symbols without a prepared order. */
  choices: TicketChoices;
  /** The account that the ticket names; null until it is known. */
  account: TradingAccount | null;
  /** The symbol whose ticket was on screen last. */
  shown: string | null;
}

const off = { isOn: false, percent: '' };

export const noTickets: Tickets = {
  bySymbol: {},
  choices: { side: 'buy', orderType: 'limit', locksPrice: true, takeProfit: off, stopLoss: off },
  account: null,
  shown: null,
};

/** Ends with another number once the records have another form. */
const KEY = 'order_tickets_1';

function restore({ message, isSending, beforeEdit, ...stored }: Ticket): Ticket {
  // It may have reached the broker, and the reload has cut off the reply.
  const isUnsure = isSending || (message?.tone === 'error' && !message.isNotSent);
  const ticket = {
    ...stored,
    beforeEdit: beforeEdit && restore(beforeEdit),
    message: null,
    isSending: false,
    isLeft: !isUnsure,
  };
  return isUnsure ? clearOrder(ticket, outdated) : ticket;
}

function readTickets(key: string): Tickets {
  try {
    const stored = JSON.parse(readStoredText(key, 'session') ?? '{}') as Partial<Tickets>;
    const tickets = Object.entries(stored.bySymbol ?? {});
    const bySymbol = Object.fromEntries(tickets.map(([symbol, one]) => [symbol, restore(one)]));
    return { ...noTickets, ...stored, bySymbol, shown: null };
  } catch {
    return noTickets;
  }
}

/** Also changes a ticket that is out of sight. */
export const changeTicket =
  (symbol: string, change: (ticket: Ticket) => Ticket) =>
  ({ bySymbol }: Tickets): Partial<Tickets> => {
    const ticket = bySymbol[symbol];
    return ticket ? { bySymbol: { ...bySymbol, [symbol]: change(ticket) } } : {};
  };

/** Keeps a user's tickets for the visit, also over a reload of the page. */
export function openTickets(userId = ''): Store<Tickets> {
  const key = `${KEY}_${userId}`;
  const tickets = createStore(readTickets(key));
  tickets.subscribe(() => writeStoredText(key, JSON.stringify(tickets.get()), 'session'));
  return tickets;
}
