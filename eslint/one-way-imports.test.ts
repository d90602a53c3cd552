/*
 * Checks `checkImport` by itself, without ESLint, on pairs of places below `app/`. The imports in
 * the first table must give null, those in the second a reason, whose wording is left open.
 */
import { describe, expect, it } from 'vitest';
import { checkImport } from './one-way-imports.js';

/**
 * `checkImport` takes segments: `page/trading/index` becomes `['page', 'trading', 'index']`.
 */
const places = (text: string) => text.split('/');

describe('one-way imports', () => {
  it.each([
    ['shared/bars', 'shared/market-time'],
    ['market_data/router', 'shared/bars'],
    ['market_data/router', 'broker/index'],
    ['market_data/router', 'broker/types'],
    ['market_data/router', 'broker'],
    ['market_data/providers/ib', 'market_data/router'],
    ['broker/routes', 'platform/logger'],
    ['broker/routes', 'app-settings'],
    ['desktop/main', 'server'],
    ['page/watchlist/row', 'page/foundation/ui/Button'],
    ['page/watchlist/row', 'page/trading'],
    ['page/watchlist/row', 'page/trading/index'],
    ['page/shell/routes', 'page/watchlist/WatchList'],
    ['page/main.tsx', 'page/shell/AppRoot'],
  ])('%s may import %s', (from, to) => {
    expect(checkImport(places(from), places(to))).toBeNull();
  });

  // `broker/router` is refused where `broker/index` passes: from another area, only the bare area,
  // its `index` or its `types` is a door.
  it.each([
    ['shared/bars', 'platform/files'],
    ['market_data/router', 'broker/router'],
    ['broker/routes', 'server'],
    ['desktop/idle', 'server'],
    ['server', 'page/main'],
    ['page/watchlist/row', 'platform/logger'],
    ['page/watchlist/row', 'page/trading/ticket'],
    ['page/foundation/api/client', 'page/watchlist'],
  ])('%s may not import %s', (from, to) => {
    expect(checkImport(places(from), places(to))).toEqual(expect.any(String));
  });
});
