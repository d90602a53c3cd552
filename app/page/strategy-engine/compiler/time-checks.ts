import { parse, type AnyNode, type Node } from 'acorn';

const loops = new Set([
  'ForStatement',
  'ForInStatement',
  'ForOfStatement',
  'WhileStatement',
  'DoWhileStatement',
]);
const functions = new Set(['FunctionDeclaration', 'FunctionExpression', 'ArrowFunctionExpression']);

function isNode(value: unknown): value is AnyNode {
  return typeof value === 'object' && value !== null && 'type' in value;
}

/**
 * Puts a call of the check into every loop and function. Lines keep their numbers. The code is the
 * body of a function; it fails with a `SyntaxError` where it can't be read.
 */
export function addTimeChecks(code: string, check: string): string {
  const insertions: [position: number, text: string][] = [];

  function visit(node: AnyNode): void {
    const body = 'body' in node && isNode(node.body) ? node.body : null;
    const isLoop = loops.has(node.type);
    let closing = '';
    if (body && (isLoop || functions.has(node.type))) {
      if (body.type === 'BlockStatement') {
        insertions.push([body.start + 1, `${check}();`]);
      } else {
        insertions.push([body.start, isLoop ? `{${check}();` : `(${check}(),`]);
        closing = isLoop ? '}' : ')';
      }
    }
    for (const child of Object.values(node).flat() as unknown[]) if (isNode(child)) visit(child);
    // After those of the nodes inside, which may end at the same place.
    if (body && closing) insertions.push([body.end, closing]);
  }

  visit(parseBody(code));
  let result = '';
  let position = 0;
  for (const [next, text] of insertions.sort(([first], [second]) => first - second)) {
    result += code.slice(position, next) + text;
    position = next;
  }
  return result + code.slice(position);
}

function parseBody(code: string): AnyNode & Node {
  return parse(code, {
    ecmaVersion: 'latest',
    sourceType: 'script',
    allowReturnOutsideFunction: true,
  });
}
