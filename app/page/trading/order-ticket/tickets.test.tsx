import { expect, it } from 'vitest';
import { host, open } from './fixtures/ticket';
import { followHost } from './follow-host';
import type { Ticket } from './ticket';
import { openTickets } from './tickets';

const refused = { tone: 'error', write: () => 'Refused' } as const;
it.each<[string, Partial<Ticket>, string]>([
  ['keeps a prepared order', {}, '7'],
  ['keeps one that certainly wasn’t sent', { message: { ...refused, isNotSent: true } }, '7'],
  ['clears one whose reply it has cut off', { stage: 'sent', isSending: true }, ''],
  ['clears one that may have reached the broker', { message: refused }, ''],
])('a reload of the page %s', (_name, fields, quantity) => {
  const ticket = open({ quantity: '7', stage: 'prepared', ...fields });
  openTickets().set({ bySymbol: { AAPL: ticket } });
  const back = followHost(openTickets().get(), host);
  expect(back).toMatchObject({ quantity, isSending: false });
  expect(back.message?.tone).toBe(quantity ? undefined : 'warning');
});

it('begins anew with malformed records', () => {
  sessionStorage.setItem('order_tickets_1', '{"bySymbol":{"AAPL":null}}');
  expect(openTickets().get().bySymbol).toEqual({});
});
