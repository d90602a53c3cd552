import { createBook } from '../../strategy-shares';
import { appendActivity } from '../storage/activity-log';
import { readMeta } from '../storage/registry';
import { listSignals } from '../storage/signals';
import { storeTrades } from './scoreboard';

export const { findOwners, bookReading, bookAccount } = createBook({
  listSignals,
  findCreation(id) {
    try {
      return readMeta(id)?.createdAt;
    } catch {
      // It still holds its shares, however damaged its file is.
      return '';
    }
  },
  logTrade({ strategyId, reason, side, quantity, exitPrice }) {
    const line = `broker fill recorded — ${reason} ${side} ${quantity} @ ${exitPrice}`;
    appendActivity(strategyId, line);
  },
  storeTrades,
});
