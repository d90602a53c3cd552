/**
 * Keeps what strategies hold and remember in `sdk.state`, apart for each symbol and account. In the
 * browser's storage it outlasts a reload, and is there for the next window.
 */
import { addDays } from '../../../shared/calendar-dates';
import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import type { StrategyAccount } from '../../../shared/strategy-executions';
import { isIntradayStrategy, isOfEarlierBar } from '../evaluation/keys';
import { isJsonSafe } from '../plain-data';
import type { StrategyPlan } from '../types';
import { renewState, type Present } from './renew-state';
import {
  isEntering,
  isOfAccount,
  parseStates,
  writeStates,
  type SavedRun,
  type SavedState,
  type SetTimes,
  type State,
  type StoredStates,
} from './saved-state';

/**
 * How long shares are remembered that a strategy may just have bought, or that one has which isn't listed:
 * while the storage is full, a new page doesn't know the newest ones before the server answers.
 */
const DAYS_UNSURE = 30;

/** A part of the browser's storage, by state key. Nothing here throws. */
export interface StateStorage {
  list: () => string[];
  read: (stateKey: string) => string | null;
  write: (stateKey: string, text: string) => void;
  remove: (stateKey: string) => void;
}

/** A strategy on a symbol, in the account that is active. */
export interface StateOwner {
  strategyId: string;
  symbol: string;
  /** Null for a strategy that only alerts, and while it isn't known. */
  account: StrategyAccount | null;
}

export const stateKeyOf = ({ strategyId, symbol }: Omit<StateOwner, 'account'>) =>
  `${strategyId}:${symbol}`;

const isEmpty = (state: State) => Object.keys(state).length === 0;

const isBlank = ({ state, lastRun, setTimes, holding }: SavedState) =>
  isEmpty(state) && !lastRun && !setTimes && !holding;

/** A reset simulation is another account, and the old one never returns. */
const isGone = ({ account }: SavedState, active: StrategyAccount | null) =>
  account?.broker === 'simulation' && active?.broker === 'simulation';

/** Returns the entries that a run has added, changed or deleted. */
export function listChangedKeys(before: State, after: State): string[] {
  const keys = new Set([...Object.keys(before), ...Object.keys(after)]);
  return [...keys].filter((key) => !isSame(before[key], after[key]));
}

function isSame(first: unknown, second: unknown): boolean {
  if (Object.is(first, second)) return true;
  const isData = isJsonSafe(first) && isJsonSafe(second);
  return isData && JSON.stringify(first) === JSON.stringify(second);
}

/** Without a storage, the states last as long as the page. */
export function createStateMemory(storage?: StateStorage) {
  /** With the stored text, to notice when another window replaces it. */
  const known = new Map<string, { stored: StoredStates | null; text: string | null }>();

  function load(stateKey: string): StoredStates | null {
    const text = storage?.read(stateKey) ?? null;
    const page = known.get(stateKey);
    // The page's own objects may hold more than JSON can.
    if (page?.text === text) return page.stored;
    const stored = parseStates(text);
    known.set(stateKey, { stored, text });
    return stored;
  }

  const listKeys = () => [...new Set([...known.keys(), ...(storage?.list() ?? [])])];

  function write(states: StoredStates): void {
    const stateKey = stateKeyOf(states);
    const stored = { ...states, accounts: states.accounts.filter((saved) => !isBlank(saved)) };
    if (stored.accounts.length === 0) storage?.remove(stateKey);
    else storage?.write(stateKey, writeStates(stored));
    // Reads it again, since a full storage keeps the old text.
    known.set(stateKey, { stored, text: storage?.read(stateKey) ?? null });
  }

  const list = (owner: StateOwner): readonly SavedState[] =>
    load(stateKeyOf(owner))?.accounts ?? [];

  const find = (accounts: readonly SavedState[], { account }: StateOwner, day: string) =>
    accounts.find((saved) => isOfAccount(saved, account)) ?? {
      account,
      day,
      state: {},
      holding: null,
    };

  function change(
    owner: StateOwner,
    day: string,
    edit: (saved: SavedState) => SavedState,
  ): SavedState {
    const accounts = list(owner);
    const saved = find(accounts, owner, day);
    const { strategyId, symbol, account } = owner;
    const changed = { ...edit(saved), account, isLeft: undefined };
    const others = accounts.filter((one) => one !== saved);
    write({ strategyId, symbol, accounts: [changed, ...others] });
    return changed;
  }

  return {
    /**
     * Returns what the strategy holds and remembers. While it holds shares in another account only
     * (`elsewhere`), it has to wait for that one. Without an account, those are what it held before.
     */
    recall(owner: StateOwner, present: Present): { saved: SavedState; elsewhere?: SavedState } {
      const { account } = owner;
      const accounts = list(owner);
      const saved = find(accounts, owner, present.today);
      // It may have bought them as the page ended, or in another browser.
      const isHere = saved.holding !== null || present.holding?.isOwn;
      const elsewhere = isHere
        ? undefined
        : accounts.find(
            (one) => one !== saved && one.holding && !one.isLeft && !isGone(one, account),
          );
      if (elsewhere && account) return { saved, elsewhere };
      const renewed = renewState(saved, present);
      const isSettled = renewed === saved || (isBlank(saved) && isBlank(renewed));
      if (isSettled && !saved.isLeft) return { saved: renewed, elsewhere };
      return { saved: change(owner, present.today, () => renewed), elsewhere };
    },

    /**
     * Returns the run with this key, in whatever account. What has run on a bar has run, whoever starts
     * the page again: it would take what it has just bought for the user's. A history that was loaded
     * again may lack the newest bar, and those before it have run, too.
     */
    findRun(owner: StateOwner, evaluationKey: string): SavedRun | undefined {
      const hasRun = (last: SavedRun) =>
        last.evaluationKey === evaluationKey || isOfEarlierBar(evaluationKey, last.evaluationKey);
      const saved = list(owner).find(
        ({ account, lastRun }) =>
          lastRun && hasRun(lastRun) && (account !== null || !owner.account),
      );
      if (!saved?.lastRun) return undefined;
      // What it asked for was meant for that bar, and that account.
      const isMeant =
        saved.lastRun.evaluationKey === evaluationKey && isOfAccount(saved, owner.account);
      return isMeant ? saved.lastRun : { ...saved.lastRun, report: null };
    },

    /** Stores a run, the set times that it ends, and the state that it has left. */
    endRun(owner: StateOwner, day: string, lastRun: SavedRun, ended: SetTimes, state: State): void {
      change(owner, day, (saved) => {
        const setTimes = isEmpty(ended) ? saved.setTimes : { ...saved.setTimes, ...ended };
        // It ends with the strategy's shares. What is noted with an entry lasts for the day: "once a day"
        // outlasts a stop-loss.
        const goesOn = saved.holding?.isOwn && !isEntering({ ...saved, lastRun });
        const began = goesOn ? saved.day : day;
        const rules = saved.rules ?? lastRun.rules;
        return { ...saved, day: began, rules, state, lastRun, setTimes };
      });
    },

    /** Returns to what was saved before a run. Returns false if that wasn't the last one. */
    undoRun(owner: StateOwner, evaluationKey: string, before: SavedState): boolean {
      const { day, state, lastRun, setTimes } = before;
      if (find(list(owner), owner, day).lastRun?.evaluationKey !== evaluationKey) return false;
      change(owner, day, (saved) => ({ ...saved, day, state, lastRun, setTimes }));
      return true;
    },

    /**
     * Lets the strategy trade in the active account although it has shares in another one, which may
     * never be opened again. If it is, the strategy goes on with them there.
     */
    leaveOtherAccounts(strategyId: string): void {
      for (const stored of listKeys().map(load)) {
        if (stored?.strategyId !== strategyId) continue;
        const accounts = stored.accounts.map((saved) => ({ ...saved, isLeft: true }));
        write({ ...stored, accounts });
      }
    },

    /** Call it with each change of what runs: set times that pass while a strategy doesn't are over. */
    noteStops(plans: readonly StrategyPlan[], at: number): void {
      const isActive = (id: string) =>
        plans.some(({ strategy }) => strategy.id === id && strategy.status === 'active');
      const running = new Set(
        plans.flatMap(({ strategy, symbols }) =>
          symbols.map((symbol) => stateKeyOf({ strategyId: strategy.id, symbol })),
        ),
      );
      for (const stateKey of listKeys()) {
        const stored = load(stateKey);
        if (!stored) continue;
        const { strategyId, accounts: known } = stored;
        // Where it holds shares of its own, it goes on as soon as the account is known.
        const isRunning =
          running.has(stateKey) ||
          (isActive(strategyId) && known.some(({ holding }) => holding?.isOwn));
        if (!known.some(({ setTimes, stop }) => (isRunning ? stop : setTimes))) continue;
        const accounts = known.map(({ stop, ...saved }) => ({
          ...saved,
          stop: isRunning ? stop && { until: at, ...stop } : { from: stop?.from ?? at },
        }));
        write({ ...stored, accounts });
      }
    },

    /** Drops the states of earlier days, except for what these strategies need later. */
    startNewDay(today: string, strategies: readonly ClientStrategyDocument[]): void {
      const listed = new Map(strategies.map((strategy) => [strategy.id, strategy]));
      const firstKept = addDays(today, -DAYS_UNSURE);
      for (const stateKey of listKeys()) {
        const stored = load(stateKey);
        const strategy = listed.get(stored?.strategyId ?? '');
        const isLasting = strategy !== undefined && !isIntradayStrategy(strategy);
        const isNeeded = (saved: SavedState) =>
          saved.day >= today ||
          isLasting ||
          ((saved.holding !== null || isEntering(saved)) &&
            (strategy || (saved.lastRun?.at ?? saved.day) >= firstKept));
        if (stored?.accounts.some(isNeeded)) continue;
        known.delete(stateKey);
        storage?.remove(stateKey);
      }
    },
  };
}

export type StateMemory = ReturnType<typeof createStateMemory>;
