/** Reports imports that create a cycle between areas, including type-only imports. */
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';

/**
 * An ESLint rule that sees the code below `app/` as a graph of areas. The first source file to be
 * linted triggers a read of all the others to build the graph, which later files reuse. For each
 * relative import, the rule then searches for a chain from the imported area back to the file's
 * own, and reports the circle at the import.
 */
const generatedFolders = new Set(['dist', 'build', 'run']);
/**
 * Matches text, not syntax: a single-quoted path that starts with a dot, after `from`, `import` or
 * `import(`.
 */
const relativeImport = /\b(?:from|import)\s*\(?'(\.[^']*)'/g;
const isSource = (file) => /\.tsx?$/.test(file) && !/\.test\.tsx?$/.test(file);

/** Returns the area of a path below `app/`, such as `broker` or `page/watchlist`. */
function areaOf(file) {
  // `page/watchlist/row.tsx` gives `page/watchlist`, and `broker/orders.ts` gives `broker`.
  // Without its extension, a file directly in `app/` has the same area name as an import of it.
  const segments = file.replace(/\.tsx?$/, '').split(path.sep);
  return segments.slice(0, segments[0] === 'page' ? 2 : 1).join('/');
}

const importedArea = (file, source) => areaOf(path.join(path.dirname(file), source));

/** Maps each area to the areas that it imports. */
function readAreaGraph(appFolder) {
  // Generated folders are dropped before the recursive read, so their contents are not listed.
  const files = readdirSync(appFolder, { withFileTypes: true })
    .filter(({ name }) => !generatedFolders.has(name))
    .flatMap((entry) =>
      entry.isDirectory()
        ? readdirSync(path.join(appFolder, entry.name), { recursive: true }).map((file) =>
            path.join(entry.name, file),
          )
        : [entry.name],
    );
  const graph = new Map();
  for (const file of files.filter(isSource)) {
    const imported = graph.get(areaOf(file)) ?? new Set();
    const text = readFileSync(path.join(appFolder, file), 'utf8');
    for (const [, source] of text.matchAll(relativeImport))
      imported.add(importedArea(file, source));
    graph.set(areaOf(file), imported);
  }
  return graph;
}

/** Returns the shortest import chain from one area to another, or null. */
export function findImportChain(graph, from, to) {
  // Iterating a Map also visits entries added meanwhile, so it serves as the queue of a
  // breadth-first search and as the record of visited areas. Nearer areas come first, and circles
  // end the search.
  const chains = new Map([[from, [from]]]);
  for (const [area, chain] of chains) {
    if (area === to) return chain;
    for (const next of graph.get(area) ?? []) {
      if (!chains.has(next)) chains.set(next, [...chain, next]);
    }
  }
  return null;
}

/**
 * Kept as long as the module is loaded, so a long-running linter does not see imports changed
 * after the first read.
 */
let graph;

export default {
  meta: {
    type: 'problem',
    schema: [],
    messages: { cycle: 'Areas import each other in a circle: {{chain}}.' },
  },
  create(context) {
    const appFolder = path.join(context.cwd, 'app');
    const file = path.relative(appFolder, context.filename);
    if (file.startsWith('..') || !isSource(file)) return {};
    graph ??= readAreaGraph(appFolder);
    const area = areaOf(file);

    function check({ source }) {
      // `source` is null for an export without `from`, and a computed `import()` has no string
      // value.
      if (typeof source?.value !== 'string' || !source.value.startsWith('.')) return;
      const target = importedArea(file, source.value);
      // Imports within one area are skipped, since the search would find the area itself at once.
      // If `broker` imports `market` and `market` imports `broker`, the report reads `broker →
      // market → broker`.
      const wayBack = target !== area && findImportChain(graph, target, area);
      if (!wayBack) return;
      const chain = [area, ...wayBack].join(' → ');
      context.report({ node: source, messageId: 'cycle', data: { chain } });
    }

    return {
      ImportDeclaration: check,
      ImportExpression: check,
      ExportNamedDeclaration: check,
      ExportAllDeclaration: check,
    };
  },
};
