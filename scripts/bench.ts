/** Runs all benchmarks in sequence, or the named ones: `npm run bench chart`. */
import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import path from 'node:path';
import { buildWhenStale } from './build-when-stale';

const folder = path.resolve(import.meta.dirname, '../bench');
const wanted = process.argv.slice(2);
const measures = readdirSync(folder)
  .filter((name) => name.endsWith('.ts'))
  .map((name) => path.basename(name, '.ts'))
  .filter((name) => wanted.length === 0 || wanted.includes(name));

if (measures.length === 0) {
  console.error(`No measure is called ${wanted.join(' or ')}.`);
  process.exitCode = 1;
}
// Most of them measure built files.
if (measures.length > 0) await buildWhenStale();
for (const name of measures) {
  console.log(`\n— ${name}`);
  const args = ['--import', 'tsx', path.join(folder, `${name}.ts`)];
  const { status } = spawnSync(process.execPath, args, { stdio: 'inherit' });
  if (status !== 0) process.exitCode = 1;
}
