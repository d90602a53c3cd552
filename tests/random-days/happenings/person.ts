/** What a person does by hand: sensible, but quick, and not always aware of what strategies do. */
import fc from 'fast-check';
import { ORDER_TYPES } from '../../../app/shared/manual-orders';
import { symbol } from '../day/symbols';
import type { TicketEntries } from '../page/screen/types';
import { percents } from '../variants';
import { defineHappening, pick, place, type Scene } from './happening';

const isDoubleClick = fc.boolean();

const findOrder = ({ window }: Scene, index: number) => pick(window?.listOrders() ?? [], index);

export const personHappenings = {
  'person sends an order': defineHappening({
    weight: 4,
    details: {
      symbol,
      isDoubleClick,
      entries: fc.record<TicketEntries>({
        side: fc.constantFrom('buy', 'buy', 'buy', 'sell'),
        orderType: fc.constantFrom(...ORDER_TYPES),
        quantity: fc.integer({ min: 1, max: 40 }),
        pricePercent: percents(-1, 1),
        locksPrice: fc.boolean(),
        stopLossPercent: fc.option(percents(0.2, 2)),
        takeProfitPercent: fc.option(percents(0.2, 2)),
      }),
    },
    run: ({ computer, window }, order) => window && computer.person.send(window, order),
  }),
  'person closes a position': defineHappening({
    weight: 3,
    details: { symbol, part: fc.constantFrom('half', 'all'), isDoubleClick },
    run({ computer, window }, { part, ...order }) {
      const held = window?.describePositions().find((one) => one.symbol === order.symbol)?.quantity;
      // The ticket takes whole shares.
      if (!held || Math.abs(held) < 1) return;
      return computer.person.send(window, {
        ...order,
        entries: {
          side: held > 0 ? 'sell' : 'buy',
          quantity: Math.ceil(Math.floor(Math.abs(held)) / (part === 'half' ? 2 : 1)),
        },
      });
    },
  }),
  'person drags an order': defineHappening({
    weight: 2,
    details: { place, percent: percents(-1, 1) },
    run(scene, details) {
      const order = findOrder(scene, details.place);
      const price = order?.auxPrice || order?.lmtPrice;
      // An order without a price has no line on the chart.
      if (!order || !price) return;
      const dragged = price * (1 + details.percent / 100);
      return scene.computer.person.edit(scene.window!, order, { price: dragged });
    },
  }),
  'person resizes an order': defineHappening({
    details: { place, factor: fc.constantFrom(0.5, 2) },
    run(scene, { factor, ...details }) {
      const order = findOrder(scene, details.place);
      if (!order) return;
      const quantity = Math.ceil(order.totalQuantity * factor);
      return scene.computer.person.edit(scene.window!, order, { quantity });
    },
  }),
  'person cancels an order': defineHappening({
    details: { place },
    run(scene, details) {
      const order = findOrder(scene, details.place);
      if (order) scene.computer.person.cancel(scene.window!, order, scene.computer.broker);
    },
  }),
  'person sets an ended stop-loss again': defineHappening({
    weight: 2,
    async run({ computer: { person }, window }) {
      if (!window?.setStopAgain()) return;
      await person.look();
      await person.click(window);
    },
  }),
};
