import { expect, test } from 'vitest';
import { flatRuntimeState } from '../storage/runtime-state';
import type { DeployedStrategy } from '../types';
import { findOwnShares } from './own-shares';

/**
 * `ignored` is what the user held before the deployment; undefined without `ignoreOpenPosition`.
 */
test.each<
  [
    string,
    number,
    {
      ignored?: number;
      reported: number;
      others?: number;
      traded?: number;
      tradedByOthers?: number;
      held: number;
    },
  ]
>([
  ['the user held shares before the deployment', 300, { reported: 400, others: 100, held: 0 }],
  ["another strategy's fill isn't in the account yet", 0, { reported: 0, others: 100, held: 0 }],
  [
    "its short position offsets another strategy's shares",
    -100,
    { reported: 0, others: 100, held: -100 },
  ],
  [
    'its stop filled and the fill was never reported',
    0,
    { ignored: 300, reported: 300, held: 100 },
  ],
  ['the user buys more shares', 100, { ignored: 300, reported: 450, traded: 50, held: 100 }],
  [
    'the user sells their own shares',
    100,
    { ignored: 300, reported: 100, traded: -300, held: 100 },
  ],
  ['the user sells all shares', 0, { ignored: 300, reported: 0, traded: -400, held: 100 }],
  ['the user is short', 100, { ignored: -300, reported: -200, held: 100 }],
  [
    "another strategy takes over the user's shares",
    100,
    { ignored: 300, reported: 400, others: 300, held: 100 },
  ],
  ['another strategy was stopped', -100, { ignored: 50, reported: -50, held: -100 }],
  [
    'another strategy sells short',
    100,
    { ignored: 0, reported: 0, others: -100, tradedByOthers: -100, held: 100 },
  ],
])(
  'when %s, the strategy holds %i shares',
  (_, expected, { ignored, reported, others = 0, traded = 0, tradedByOthers = 0, held }) => {
    const deployment = { ignoreOpenPosition: ignored !== undefined };
    const state = { ...flatRuntimeState(), ignoredBrokerPosition: ignored ?? null };
    const own = findOwnShares({ deployment } as DeployedStrategy, state, {
      reported,
      heldByOthers: others,
      heldByStrategy: held,
      tradedByUser: traded,
      tradedByOthers,
    });
    expect(own).toBe(expected);
  },
);
