/** Runs with `npm install`, also on a Node that is too old for everything else here. */
import { readFileSync } from 'node:fs';
import { URL } from 'node:url';

const { engines } = JSON.parse(readFileSync(new URL('../package.json', import.meta.url), 'utf8'));
const needed = engines.node.replace('>=', '');
const isOlder = (version, other) => version.localeCompare(other, undefined, { numeric: true }) < 0;

if (isOlder(process.versions.node, needed)) {
  console.error(
    `\nNimbrel needs Node ${needed} or newer, and this is Node ${process.versions.node}.` +
      '\nGet a newer one from nodejs.org, then run npm install again.\n',
  );
  process.exit(1);
}
