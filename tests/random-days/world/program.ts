/**
 * Runs the product's own code several times side by side: a server and each window get the same
 * bundle, but variables, clock and surroundings of their own.
 */
import { createRequire } from 'node:module';
import { compileFunction } from 'node:vm';
import { build, type BuildOptions } from 'esbuild';

type Run = (...given: unknown[]) => void;

/** Starts the program once more, with all that it finds around it by name. Returns its exports. */
type Program<Exports> = (surroundings: Record<string, unknown>) => Exports;

const ownRequire = createRequire(import.meta.url);

/** A failure's description replaces the product's own log. */
const quiet = { info() {}, warn() {}, error() {}, log() {}, debug() {} };

const common: BuildOptions = {
  bundle: true,
  write: false,
  format: 'cjs',
  outdir: 'unused',
  logLevel: 'error',
  // Loaded once for all, since they keep nothing.
  external: ['acorn', 'zod'],
};

/** Returns a function that builds the program once, when it is first needed. */
export function defineProgram<Exports>(
  file: string,
  options: BuildOptions,
): () => Promise<Program<Exports>> {
  let program: Promise<Program<Exports>> | undefined;
  async function load(): Promise<Program<Exports>> {
    const { outputFiles } = await build({ ...common, ...options, entryPoints: [file] });
    const script = outputFiles?.find(({ path }) => path.endsWith('.js'));
    if (!script) throw new Error(`${file} has no script.`);
    let run: Run | undefined;
    return (surroundings) => {
      const module = { exports: {} };
      const own = { module, exports: module.exports, require: ownRequire, console: quiet };
      const all = { ...own, ...surroundings };
      // They have the same names each time.
      run ??= compileFunction(script.text, Object.keys(all), { filename: file }) as Run;
      run(...Object.values(all));
      return module.exports as Exports;
    };
  }
  return () => (program ??= load());
}
