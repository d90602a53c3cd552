import type { AnyNode, Program } from 'acorn';
import { listChildNodes } from '../../../shared/forbidden-names';
import { createOperandFinder } from './unknown-figures';

const loops = new Set([
  'ForStatement',
  'ForInStatement',
  'ForOfStatement',
  'WhileStatement',
  'DoWhileStatement',
]);
const functions = new Set(['FunctionDeclaration', 'FunctionExpression', 'ArrowFunctionExpression']);

/** The names under which the code can call these functions. */
export interface InstrumentNames {
  checkTime: string;
  toOperand: string;
}

/**
 * Inserts a call of `checkTime` into every loop and function of the parsed code, and passes the
 * operands of its calculations through `toOperand`. Keeps line numbers.
 */
export function instrumentCode(
  code: string,
  program: Program,
  { checkTime, toOperand }: InstrumentNames,
): string {
  const insertions: [position: number, text: string][] = [];
  const findOperands = createOperandFinder();

  function visit(node: AnyNode, operands: readonly AnyNode[] = []): void {
    const isOperand = operands.includes(node);
    // The inner parentheses are for operands such as `(a, b)`.
    if (isOperand) insertions.push([node.start, `${toOperand}((`]);
    const body = 'body' in node && node.body && !Array.isArray(node.body) ? node.body : null;
    const isLoop = loops.has(node.type);
    let closing = '';
    if (body && (isLoop || functions.has(node.type))) {
      if (body.type === 'BlockStatement') {
        insertions.push([body.start + 1, `${checkTime}();`]);
      } else {
        insertions.push([body.start, isLoop ? `{${checkTime}();` : `(${checkTime}(),`]);
        closing = isLoop ? '}' : ')';
      }
    }
    const ownOperands = findOperands(node);
    // An operand may be a grandchild, behind the dots of a spread argument.
    const passedOn = node.type === 'SpreadElement' ? operands : ownOperands;
    for (const child of listChildNodes(node)) visit(child, passedOn);
    // After the insertions of child nodes, which may end at the same position.
    if (body && closing) insertions.push([body.end, closing]);
    if (isOperand) insertions.push([node.end, '))']);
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
