import path from 'node:path';

/**
 * Keeps imports going one way:
 *  - `shared` imports nothing of ours;
 *  - the page imports `shared`, `page/foundation` and another page area's index; the foundation
 *    imports no area; only `page/shell` may import every area;
 *  - a server area is entered through its `index` or `types`;
 *  - `electron` and its companions stay in `app/desktop`, and only `desktop/main` loads the server.
 */
const electronPackages = /^electron(-updater|-log)?(\/|$)/;
const pageShells = new Set(['shell', 'main', 'main.tsx', 'main.ts']);

/** Returns the path segments of a file below `app/`, or null for files elsewhere. */
function placeInApp(root, file) {
  const relative = path.relative(path.join(root, 'app'), file);
  return relative.startsWith('..') ? null : relative.split(path.sep);
}

function withoutEnding(name) {
  return name.replace(/\.(ts|tsx|js|json)$/, '');
}

/** Returns the problem with an import, or null. The arguments are path segments below `app/`. */
export function checkImport(from, to) {
  const [fromArea, fromSecond] = from;
  const [toArea, toSecond] = to;
  const isDoor = (segments) =>
    segments.length === 1 || ['index', 'types'].includes(withoutEnding(segments[1]));

  if (fromArea === 'shared') {
    return toArea === 'shared' ? null : 'app/shared is pure: it imports nothing else of ours.';
  }
  if (toArea === 'shared') return null;

  if (fromArea === 'page') {
    if (toArea !== 'page') return 'The page imports only app/shared and page code.';
    if (fromSecond === toSecond || toSecond === 'foundation' || pageShells.has(fromSecond))
      return null;
    if (fromSecond === 'foundation') return 'page/foundation imports no page area.';
    return isDoor(to.slice(1)) ? null : `Import page/${toSecond} through its index.`;
  }
  if (toArea === 'page') return 'Server code imports no page code.';

  if (withoutEnding(toArea) === 'server' && to.length === 1) {
    return fromArea === 'desktop' && withoutEnding(fromSecond) === 'main'
      ? null
      : 'Only desktop/main loads the server.';
  }
  if (fromArea === toArea || toArea === 'platform' || isDoor(to)) return null;
  return `Import app/${toArea} through its index or types.`;
}

export default {
  meta: {
    type: 'problem',
    docs: { description: 'Imports between the parts of the app go one way.' },
    schema: [],
    messages: { wrongWay: '{{reason}}' },
  },
  create(context) {
    const from = placeInApp(context.cwd, context.filename);
    const isTest = /\.test\.tsx?$/.test(context.filename);

    function check(node) {
      const source = node.source?.value;
      // A text that is only shown may lie anywhere.
      if (typeof source !== 'string' || isTest || source.endsWith('?raw')) return;
      let reason = null;
      if (source.startsWith('.')) {
        const to = placeInApp(context.cwd, path.resolve(path.dirname(context.filename), source));
        if (from && to) reason = checkImport(from, to);
        else if (from) reason = 'What ships imports nothing from outside app/.';
      } else if (electronPackages.test(source) && from && from[0] !== 'desktop') {
        reason = 'Electron is known only to app/desktop.';
      }
      if (reason) context.report({ node: node.source, messageId: 'wrongWay', data: { reason } });
    }

    return {
      ImportDeclaration: check,
      ImportExpression: check,
      ExportNamedDeclaration: check,
      ExportAllDeclaration: check,
    };
  },
};
