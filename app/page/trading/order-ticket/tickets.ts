/** The tickets of all symbols. They outlast their panel, and a reload of the page. */
import { createStore, readStoredText, writeStoredText, type Store } from '../../foundation/store';
import { clearOrder } from './prepare-order';
import { isUnsure, type Ticket, type TicketChoices } from './ticket';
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

/** Change its number whenever the form of the records changes. */
const KEY = 'order_tickets_1';

function restore(stored: Ticket): Ticket {
  const { stage, beforeEdit } = stored;
  const ticket = {
    ...stored,
    beforeEdit: beforeEdit && restore(beforeEdit),
    message: null,
    isSending: false,
    isLeft: true,
  };
  // The reload has lost the message that the order may have reached the broker.
  return stage === 'sent' || isUnsure(stored) ? clearOrder(ticket, outdated) : ticket;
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

/** Shows a symbol's ticket. An order sent from the last one is over: the user has seen what became of it. */
export function showTicket(tickets: Store<Tickets>, symbol: string): void {
  const { shown } = tickets.get();
  const end = (ticket: Ticket): Ticket =>
    ticket.stage === 'sent' && !ticket.isSending ? { ...ticket, stage: 'proposed' } : ticket;
  if (shown !== null && shown !== symbol) tickets.set(changeTicket(shown, end));
  tickets.set({ shown: symbol });
}

/** Keeps a user's tickets for the visit, also over a reload of the page. */
export function openTickets(userId = ''): Store<Tickets> {
  const key = `${KEY}_${userId}`;
  const tickets = createStore(readTickets(key));
  tickets.subscribe(() => writeStoredText(key, JSON.stringify(tickets.get()), 'session'));
  return tickets;
}
