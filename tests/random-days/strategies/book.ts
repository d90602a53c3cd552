import type { ClientStrategyDocument } from '../../../app/shared/client-strategies';
import { Timeline } from '../day/timeline';
import type { DayPlan } from '../day/plan';
import type { Market } from '../market/market';
import { toDocument, type ClientStrategyPlan, type Version } from '.';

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
  private readonly versions = new Map<string, Timeline<Version>>();

  constructor(
    private readonly day: DayPlan,
    private readonly market: Market,
  ) {
    for (const [index, plan] of day.strategies.entries()) {
      const name = `s${index + 1}`;
      const versions = new Timeline<Version>();
      versions.change({ plan, name, status: 'active' }, 0);
      this.versions.set(name, versions);
    }
  }

  get ids(): string[] {
    return [...this.versions.keys()];
  }

  /** As the server stores it. */
  describe = (id: string): ClientStrategyDocument =>
    toDocument(id, this.versions.get(id)!.latest!, this.day, this.market);

  /** Returns false for an edit that comes after the strategy was deleted. */
  edit(id: string, edit: Edit, now: number): boolean {
    const versions = this.versions.get(id)!;
    const latest = versions.latest!;
    if (latest.status === 'deleted') return false;
    const change: Partial<Version> = edits[edit](latest);
    versions.change({ ...latest, ...change }, now);
    return true;
  }

  /** Returns the versions in effect at any time of the period, latest first. */
  list = (id: string, from: number, to: number): readonly Version[] =>
    this.versions.get(id)?.list(from, to) ?? [];
}
