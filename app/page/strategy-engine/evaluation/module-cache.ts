import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { rulesOf } from '../../../shared/strategy-rules';
import { compileClientStrategies, type CompiledClientStrategy } from '../compiler';

export interface CachedModule {
  compiled: CompiledClientStrategy;
  rules: string;
}

/**
 * Caches the compiled module of each strategy until its code, parameters or order terms change. The code may keep
 * variables such as `hasBought`, which must survive when the user selects another symbol.
 */
export function createModuleCache() {
  const cache = new Map<string, CachedModule>();

  return {
    compile(strategy: ClientStrategyDocument): CachedModule {
      const rules = rulesOf(strategy);
      const known = cache.get(strategy.id);
      if (known?.rules === rules && known.compiled.module) {
        return { rules, compiled: { ...known.compiled, strategy } };
      }
      const [compiled] = compileClientStrategies([strategy]);
      const cached = { rules, compiled: compiled! };
      cache.set(strategy.id, cached);
      return cached;
    },

    /** Drops all others. They are recompiled when needed. */
    keepOnly(strategies: readonly ClientStrategyDocument[]): void {
      const ids = new Set(strategies.map(({ id }) => id));
      for (const id of cache.keys()) if (!ids.has(id)) cache.delete(id);
    },
  };
}

export type ModuleCache = ReturnType<typeof createModuleCache>;
