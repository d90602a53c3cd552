/*
 * Checks that an import chain comes back with both its ends, or as null where none exists.
 */
import { expect, test } from 'vitest';
import { findImportChain } from './no-area-cycles.js';

/**
 * `broker` lists itself and forms a loop with `trade-store`, so a search for the absent
 * `market_data` must still end.
 */
const graph = new Map([
  ['broker', new Set(['broker', 'trade-store', 'shared'])],
  ['trade-store', new Set(['ib-connection', 'broker'])],
  ['ib-connection', new Set(['shared'])],
]);

test.each([
  ['broker', 'ib-connection', ['broker', 'trade-store', 'ib-connection']],
  ['trade-store', 'shared', ['trade-store', 'ib-connection', 'shared']],
  ['ib-connection', 'broker', null],
  ['broker', 'market_data', null],
])('finds the import chain from %s to %s', (from, to, chain) => {
  expect(findImportChain(graph, from, to)).toEqual(chain);
});
