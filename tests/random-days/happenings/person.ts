/** What a person does by hand: sensible, but quick, and not always aware of what strategies do. */
import fc from 'fast-check';
import type { BrokerOrder } from '../../../app/shared/broker-records';
import { ORDER_TYPES } from '../../../app/shared/manual-orders';
import { symbol } from '../day/symbols';
import { closeOf } from '../day/times';
import type { TicketEntries } from '../page/screen/types';
import { sidesOf } from '../strategies';
import { percents } from '../variants';
import { defineHappening, pick, place, type Scene } from './happening';

/** Until an order at market has filled, and every window knows it. */
const SOON_MS = 15_000;

/** So long that the judge sees the orders before and after a sale, with nothing of the person's between. */
const QUIET_MS = 100_000;

/** The position's card, in whole shares, as the ticket takes them. */
const readHeld = (window: Scene['window'], symbol: string) => {
  const cards = window?.describePositions() ?? [];
  return Math.trunc(cards.find((card) => card.symbol === symbol)?.quantity ?? 0);
};

const findOrder = ({ window }: Scene, index: number) => pick(window?.listOrders() ?? [], index);

export const personHappenings = {
  'person sends an order': defineHappening({
    weight: 7,
    details: {
      symbol,
      isDoubleClick: fc.boolean(),
      /** How much of the position it closes, if there is one. */
      closes: fc.constantFrom(0, 0, 0, 0, 0.5, 1, 1),
      entries: fc.record<TicketEntries>({
        side: fc.constantFrom('buy', 'buy', 'buy', 'sell'),
        orderType: fc.constantFrom('market', ...ORDER_TYPES),
        quantity: fc.integer({ min: 1, max: 40 }),
        pricePercent: percents(-1, 1),
        locksPrice: fc.boolean(),
        stopLossPercent: fc.option(percents(0.2, 2)),
        takeProfitPercent: fc.option(percents(0.2, 2)),
      }),
    },
    run({ computer, window }, { closes, entries, ...order }) {
      const held = readHeld(window, order.symbol);
      const quantity = Math.ceil(Math.abs(held) * closes);
      const closing = quantity > 0 && ({ quantity, side: held > 0 ? 'sell' : 'buy' } as const);
      return (
        window && computer.person.send(window, { ...order, entries: { ...entries, ...closing } })
      );
    },
  }),
  'person leaves a purchase waiting below the price': defineHappening({
    weight: 3,
    details: {
      symbol,
      quantity: fc.integer({ min: 1, max: 40 }),
      pricePercent: percents(-6, -0.1),
      exits: fc.constantFrom(
        { stopLossPercent: null, takeProfitPercent: null },
        { stopLossPercent: 1, takeProfitPercent: null },
        { stopLossPercent: 2, takeProfitPercent: 1 },
      ),
    },
    run({ computer, window }, { symbol: name, exits, ...terms }) {
      const waits = { side: 'buy', orderType: 'limit', locksPrice: false } as const;
      const entries = { ...waits, ...terms, ...exits };
      return window && computer.person.send(window, { symbol: name, entries });
    },
  }),
  'person changes an order': defineHappening({
    weight: 3,
    details: { place, percent: percents(-1, 1), factor: fc.constantFrom(null, null, 0.5, 2) },
    run(scene, { percent, factor, ...details }) {
      const order = findOrder(scene, details.place);
      // An order without a price has no line on the chart to drag.
      const price = (order?.auxPrice || order?.lmtPrice || 0) * (1 + percent / 100);
      if (!order || !(factor ?? price)) return;
      const change = factor ? { quantity: Math.ceil(order.totalQuantity * factor) } : { price };
      return scene.computer.person.edit(scene.window!, order, change);
    },
  }),
  'person sets a stop-loss, enlarges it for more shares, and sells all': defineHappening({
    details: { place, percent: percents(-0.1, 0.3) },
    async run({ computer: { person }, window }, { percent, ...details }) {
      const name = pick(window?.describePositions() ?? [], details.place)?.symbol ?? '';
      const held = readHeld(window, name);
      if (!window || held === 0) return;
      const countHeld = () => Math.abs(readHeld(window, name));
      const send = async (entries: Partial<TicketEntries>) => {
        const plain = { locksPrice: false, stopLossPercent: null, takeProfitPercent: null };
        const order = { ...plain, quantity: countHeld(), ...entries };
        if (order.quantity > 0) await person.send(window, { symbol: name, entries: order });
        await person.look(SOON_MS);
      };
      const [entrySide, side] = held > 0 ? sidesOf.long : sidesOf.short;
      await send({ side, orderType: 'stop', pricePercent: held > 0 ? -1 : 1 });
      await send({ side: entrySide, orderType: 'market' });
      const stop = window
        .listOrders()
        .find((order) => order.symbol === name && order.auxPrice && !order.parentId);
      const quantity = countHeld();
      if (stop && stop.totalQuantity < quantity) await person.edit(window, stop, { quantity });
      await send({ side, orderType: 'limit', pricePercent: percent });
    },
  }),
  'price jumps over the nearer of two stop-losses, whose shares the person sells': defineHappening({
    weight: 2,
    details: {
      symbol,
      quantities: fc.tuple(fc.integer({ min: 1, max: 40 }), fc.integer({ min: 1, max: 40 })),
      /** The stop-loss of the shares that are kept; null without one. */
      otherStopPercent: fc.constantFrom(null, 6, 6),
      isOvernight: fc.constantFrom(false, false, true),
      isOnPhone: fc.constantFrom(false, false, true),
    },
    async run({ computer, clock, market, window }, { symbol: name, quantities, ...details }) {
      const { person, broker } = computer;
      if (!window) return;
      const buy = async (quantity: number, stopLossPercent: number | null) => {
        const atMarket = { side: 'buy', orderType: 'market', locksPrice: false } as const;
        const entries = { ...atMarket, quantity, stopLossPercent, takeProfitPercent: null };
        await person.send(window, { symbol: name, entries });
        await person.look(SOON_MS);
      };
      const [kept, sold] = quantities;
      await buy(kept, details.otherStopPercent);
      await buy(sold, 1);
      const jump = (percent: number, at: number) =>
        market.moves.push({ symbol: name, percent, at });
      // Whoever reads the notices the next morning sells them then.
      if (details.isOvernight) return void jump(-3, Math.max(clock.now, closeOf(clock.now)) + 1);
      jump(-3, clock.now + 1);
      await person.look(QUIET_MS + (broker.maxPriceAgeMs ?? 0));
      if (details.isOnPhone && broker.site) broker.site.trade(name, -sold);
      else await person.followNotices(window, name);
      await person.look(QUIET_MS);
      jump(4, clock.now + 1);
    },
  }),
  'person takes profit on a part, or on all again': defineHappening({
    weight: 3,
    details: {
      place,
      part: fc.constantFrom(0.3, 0.6, 1),
      /** How long the app is closed then. */
      secondsAway: fc.constantFrom(0, 0, 600, 3600),
    },
    async run({ computer, clock, window }, { part, secondsAway, ...details }) {
      const isTarget = ({ role }: BrokerOrder) => role === 'take-profit';
      const target = pick(window?.listOrders().filter(isTarget) ?? [], details.place);
      const held = Math.abs(readHeld(window, target?.symbol ?? ''));
      if (!window || !target || held === 0) return;
      await computer.person.edit(window, target, { quantity: Math.ceil(held * part) });
      if (secondsAway === 0) return;
      await computer.person.look(SOON_MS);
      computer.closeApp();
      clock.after(secondsAway * 1000, () => void computer.openApp());
    },
  }),
  'person cancels an order': defineHappening({
    details: { place },
    run(scene, details) {
      const order = findOrder(scene, details.place);
      if (order) scene.computer.person.cancel(scene.window!, order);
    },
  }),
  'person does what the notices say': defineHappening({
    weight: 2,
    run: ({ computer: { person }, window }) => window && person.followNotices(window),
  }),
};
