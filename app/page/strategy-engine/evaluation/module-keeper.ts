import type { ClientStrategyDocument } from '../../../shared/client-strategies';
import { compileClientStrategies, type CompiledClientStrategy } from '../compiler';

function rulesOf({ version, source, code, irSpec, definition }: ClientStrategyDocument): string {
  return JSON.stringify([version, source, code, irSpec, definition?.parameters]);
}

/**
 * Compiles a strategy once for as long as its rules stay the same. Its code may remember in variables
 * of its own that it has bought: that must not be forgotten when the user looks at another symbol.
 */
export function createModuleKeeper() {
  const kept = new Map<string, { rules: string; compiled: CompiledClientStrategy }>();

  return {
    compile(strategy: ClientStrategyDocument): CompiledClientStrategy {
      const rules = rulesOf(strategy);
      const known = kept.get(strategy.id);
      if (known?.rules === rules && known.compiled.module) return { ...known.compiled, strategy };
      const [compiled] = compileClientStrategies([strategy]);
      kept.set(strategy.id, { rules, compiled: compiled! });
      return compiled!;
    },

    /** All others are compiled anew when they are needed again. */
    keepOnly(strategies: readonly ClientStrategyDocument[]): void {
      const ids = new Set(strategies.map(({ id }) => id));
      for (const id of kept.keys()) if (!ids.has(id)) kept.delete(id);
    },
  };
}

export type ModuleKeeper = ReturnType<typeof createModuleKeeper>;
