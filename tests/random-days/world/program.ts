/**
 * Runs the product's own code several times side by side: a server and each window get the same
 * bundle, but variables, clock and surroundings of their own.
 */
import { createRequire } from 'node:module';
import { compileFunction } from 'node:vm';
import { build, type BuildOptions } from 'esbuild';

/** Everything that a program may find around it, by the names that it uses. */
export interface Surroundings {
  [name: string]: unknown;
  require?: (name: string) => unknown;
}

/** Starts the program once more, and returns its exports. */
export type Program<Exports> = (surroundings: Surroundings) => Exports;

const ownRequire = createRequire(import.meta.url);

const common: BuildOptions = {
  bundle: true,
  write: false,
  format: 'cjs',
  outdir: 'unused',
  logLevel: 'error',
  // Loaded once for all, since they keep nothing.
  external: ['acorn', 'zod'],
  // Names of functions make a failure readable.
  minify: false,
};

/** `names` lists all names of its surroundings. */
export async function buildProgram<Exports>(
  file: string,
  names: readonly string[],
  options: BuildOptions,
): Promise<Program<Exports>> {
  const { outputFiles } = await build({ ...common, ...options, entryPoints: [file] });
  const script = outputFiles?.find(({ path }) => path.endsWith('.js'));
  if (!script) throw new Error(`${file} has no script.`);
  const parameters = ['module', 'exports', 'require', ...names];
  const run = compileFunction(script.text, parameters, { filename: file }) as (
    ...given: unknown[]
  ) => void;
  return (surroundings) => {
    const module = { exports: {} };
    const { require = ownRequire } = surroundings;
    run(module, module.exports, require, ...names.map((name) => surroundings[name]));
    return module.exports as Exports;
  };
}
