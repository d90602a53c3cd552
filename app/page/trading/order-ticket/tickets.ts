/** The tickets of all symbols. They outlast their panel, and a reload of the page. */
import { createStore, readStoredText, writeStoredText, type Store } from '../../foundation/store';
import type { Ticket, TicketChoices } from './ticket';
import type { TradingAccount } from './use-trading-account';

export interface Tickets {
  bySymbol: Readonly<Record<string, Ticket>>;
  /** The user's latest, for the symbols without a prepared order. */
  choices: TicketChoices;
  /** The account that the ticket names; null until it is known. */
  account: TradingAccount | null;
}

const off = { isOn: false, percent: '' };

export const noTickets: Tickets = {
  bySymbol: {},
  choices: { side: 'buy', orderType: 'limit', locksPrice: true, takeProfit: off, stopLoss: off },
  account: null,
};

/** Ends with another number once the records have another form. */
const KEY = 'order_tickets_1';

function restore({ message, isSending, ...ticket }: Ticket): Ticket {
  const isUnsure = isSending || (message?.tone === 'error' && !message.isNotSent);
  return {
    ...ticket,
    ...(isUnsure && { stage: 'unsure' }),
    isSending: false,
    message: null,
    isLeft: true,
  };
}

function readTickets(): Tickets {
  try {
    const stored = JSON.parse(readStoredText(KEY, 'session') ?? '{}') as Partial<Tickets>;
    const tickets = Object.entries(stored.bySymbol ?? {});
    const bySymbol = Object.fromEntries(tickets.map(([symbol, one]) => [symbol, restore(one)]));
    return { ...noTickets, ...stored, bySymbol };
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

/** An outage of the broker is over: what it has stopped can be sent now. */
export const dropUnsent = ({ bySymbol }: Tickets): Partial<Tickets> => ({
  bySymbol: Object.fromEntries(
    Object.entries(bySymbol).map(([symbol, ticket]) => [
      symbol,
      ticket.message?.isNotSent ? { ...ticket, message: null } : ticket,
    ]),
  ),
});

/** Keeps them for the visit, also over a reload of the page. */
export function openTickets(): Store<Tickets> {
  const tickets = createStore(readTickets());
  tickets.subscribe(() => writeStoredText(KEY, JSON.stringify(tickets.get()), 'session'));
  return tickets;
}
