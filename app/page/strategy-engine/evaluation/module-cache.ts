import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { compileClientStrategies, type CompiledClientStrategy } from '../compiler';

function rulesOf({ version, source, code, irSpec, definition }: ClientStrategyDocument): string {
  return JSON.stringify([version, source, code, irSpec, definition?.parameters]);
}

/**
 * Caches the compiled module of each strategy until its code or parameters change. The code may keep
 * variables such as `hasBought`, which must survive when the user selects another symbol.
 */
export function createModuleCache() {
  const cache = new Map<string, { rules: string; compiled: CompiledClientStrategy }>();

  return {
    compile(strategy: ClientStrategyDocument): CompiledClientStrategy {
      const rules = rulesOf(strategy);
      const known = cache.get(strategy.id);
      if (known?.rules === rules && known.compiled.module) return { ...known.compiled, strategy };
      const [compiled] = compileClientStrategies([strategy]);
      cache.set(strategy.id, { rules, compiled: compiled! });
      return compiled!;
    },

    /** Drops all others. They are recompiled when needed. */
    keepOnly(strategies: readonly ClientStrategyDocument[]): void {
      const ids = new Set(strategies.map(({ id }) => id));
      for (const id of cache.keys()) if (!ids.has(id)) cache.delete(id);
    },
  };
}

export type ModuleCache = ReturnType<typeof createModuleCache>;
