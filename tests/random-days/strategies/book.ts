import type { ClientStrategyDocument } from '../../../app/shared/client-strategies';
import { toDocument, type ClientStrategyPlan, type StrategyDay } from '.';

export interface PlannedStrategy {
  plan: ClientStrategyPlan;
  day: StrategyDay;
}

/** A strategy from a moment on. */
interface Version extends PlannedStrategy {
  since: number;
  name: string;
  status: 'active' | 'paused' | 'deleted';
}

/** What the user does with a strategy, perhaps while it holds something. */
export const edits = {
  'is paused': () => ({ status: 'paused' }),
  'is resumed': () => ({ status: 'active' }),
  'is renamed': ({ name }) => ({ name: `${name} again` }),
  'asks first from now on': ({ plan }) => ({ plan: { ...plan, mode: 'manual' } }),
  'buys twice as much': ({ plan }) => ({ plan: enlarge(plan) }),
  'is deleted': () => ({ status: 'deleted' }),
} satisfies Record<string, (version: Version) => Partial<Version>>;
export type Edit = keyof typeof edits;

function enlarge(plan: ClientStrategyPlan): ClientStrategyPlan {
  if (plan.kind !== 'rules' || !plan.entry) return plan;
  const { size } = plan.entry;
  const doubled = 'shares' in size ? { shares: 2 * size.shares } : { cash: 2 * size.cash };
  return { ...plan, entry: { ...plan.entry, size: doubled } };
}

/** The user's client strategies, with everything that has become of them in the course of the day. */
export class StrategyBook {
  private readonly versions: Map<string, Version[]>;

  constructor(planned: readonly PlannedStrategy[]) {
    this.versions = new Map(
      planned.map((strategy, index) => {
        const name = `s${index + 1}`;
        return [name, [{ ...strategy, since: 0, name, status: 'active' }]];
      }),
    );
  }

  get ids(): string[] {
    return [...this.versions.keys()];
  }

  /** As the server stores it. */
  describe(id: string): ClientStrategyDocument {
    const { plan, day, name, status } = this.versions.get(id)!.at(-1)!;
    return { ...toDocument(plan, id, day), name, status: status === 'active' ? status : 'paused' };
  }

  /** Returns false for an edit that comes after the strategy was deleted. */
  edit(id: string, edit: Edit, now: number): boolean {
    const versions = this.versions.get(id)!;
    const latest = versions.at(-1)!;
    if (latest.status === 'deleted') return false;
    const change: Partial<Version> = edits[edit](latest);
    versions.push({ ...latest, ...change, since: now });
    return true;
  }

  /** Returns the versions in effect at any time of the period, latest first. */
  list(id: string, from: number, to: number): readonly Version[] {
    const versions = this.versions.get(id) ?? [];
    return versions
      .filter(({ since }, index) => since <= to && (versions[index + 1]?.since ?? Infinity) > from)
      .toReversed();
  }
}
