/** Takes over the positions that earlier versions kept in each strategy's `runtime.json`. */
import { existsSync, readdirSync } from 'node:fs';
import { etDateOf } from '../../shared/market-time';
import { STRATEGIES_ROOT } from '../config';
import { parseJsonRecord } from '../../shared/json';
import { readStrategyFile } from '../storage/strategy-files';
import type { RunnerPosition } from '../types';
import { openLedger, type Ledger } from './ledger';

interface EarlierState {
  position?: RunnerPosition;
  heldIn?: string | null;
  heldElsewhere?: Record<string, Pick<EarlierState, 'position'>>;
}

/** The time is part of a signal's id. */
const signalTimeOf = (id: string) => Number(id.split('_')[1]);

export function importEarlierPositions(): Record<string, Ledger> {
  const ledgers: Record<string, Ledger> = {};
  const today = etDateOf(Date.now())!;
  const ids = existsSync(STRATEGIES_ROOT) ? readdirSync(STRATEGIES_ROOT) : [];
  for (const id of ids) {
    const state: EarlierState | null = parseJsonRecord(readStrategyFile(id, 'runtime.json') ?? '');
    const holdings = { ...state?.heldElsewhere, ...(state?.heldIn && { [state.heldIn]: state }) };
    for (const [place, { position }] of Object.entries(holdings)) {
      const { entry_signal_id: signalId, side, quantity, entry_price: price } = position ?? {};
      // The broker still lists the fills of today. Without a signal, the shares are the user's.
      if (!position || !signalId || etDateOf(signalTimeOf(signalId)) === today) continue;
      const ledger = (ledgers[place] ??= openLedger(today));
      ledger.opening.strategies[id] = {
        shares: side === 'short' ? -quantity! : quantity!,
        price: price!,
        openedAt: position.entry_date!,
        signalId,
      };
      ledger.positions[id] = { ...position, bars_held: 0 };
    }
  }
  return ledgers;
}
