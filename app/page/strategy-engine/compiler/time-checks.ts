import type { AnyNode, Program } from 'acorn';
import { listChildNodes } from '../../../shared/forbidden-names';

const loops = new Set([
  'ForStatement',
  'ForInStatement',
  'ForOfStatement',
  'WhileStatement',
  'DoWhileStatement',
]);
const functions = new Set(['FunctionDeclaration', 'FunctionExpression', 'ArrowFunctionExpression']);

/**
 * Inserts a call of `check` into every loop and function of the parsed code. Keeps line numbers.
 */
export function addTimeChecks(code: string, program: Program, check: string): string {
  const insertions: [position: number, text: string][] = [];

  function visit(node: AnyNode): void {
    const body = 'body' in node && node.body && !Array.isArray(node.body) ? node.body : null;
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
    for (const child of listChildNodes(node)) visit(child);
    // After the insertions of child nodes, which may end at the same position.
    if (body && closing) insertions.push([body.end, closing]);
  }

  visit(program);
  let result = '';
  let position = 0;
  for (const [next, text] of insertions.sort(([first], [second]) => first - second)) {
    result += code.slice(position, next) + text;
    position = next;
  }
  return result + code.slice(position);
}
