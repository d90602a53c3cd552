/**
 * A figure that isn't known yet is null, which JavaScript counts as 0: any price would be above it.
 * Where a strategy calculates or compares, it is NaN instead, so that no comparison is true.
 */
import type { AnyNode } from 'acorn';

/** Compiled code passes its operands through this, and the arrays in `Math.max(...levels)`. */
export function toOperand(value: unknown): unknown {
  if (typeof value !== 'object') return value;
  if (value === null) return NaN;
  return Array.isArray(value) ? value.map(toOperand) : value;
}

const calculations = new Set(['<', '>', '<=', '>=', '+', '-', '*', '/', '%', '**']);
const assignments = new Set(['+=', '-=', '*=', '/=', '%=', '**=']);
const scalings = new Set(['*', '/', '*=', '/=']);
/** Their results are never null. */
const knownTypes = new Set(['Literal', 'TemplateLiteral', 'BinaryExpression', 'UnaryExpression']);

const isNamed = (node: AnyNode, name: string) => node.type === 'Identifier' && node.name === name;

function isText(node: AnyNode): boolean {
  if (node.type === 'BinaryExpression') {
    return node.operator === '+' && (isText(node.left) || isText(node.right));
  }
  return (
    node.type === 'TemplateLiteral' || (node.type === 'Literal' && typeof node.value === 'string')
  );
}

/** Whether a call such as `Math.abs(x)` or `Number(x)` calculates with its arguments. */
function isCalculation(callee: AnyNode): boolean {
  return callee.type === 'MemberExpression'
    ? isNamed(callee.object, 'Math')
    : isNamed(callee, 'Number');
}

function listOperands(node: AnyNode): AnyNode[] {
  switch (node.type) {
    case 'BinaryExpression':
      return calculations.has(node.operator) && !isText(node) ? [node.left, node.right] : [];
    case 'AssignmentExpression':
      return assignments.has(node.operator) ? [node.right] : [];
    case 'UnaryExpression':
      return node.operator === '-' || node.operator === '+' ? [node.argument] : [];
    case 'CallExpression':
      if (!isCalculation(node.callee)) return [];
      return node.arguments.map((one) => (one.type === 'SpreadElement' ? one.argument : one));
    default:
      return [];
  }
}

/** Whether the expression is `sdk.state.get(…)`. */
function readsState(node: AnyNode | null | undefined): boolean {
  if (node?.type !== 'CallExpression' || node.callee.type !== 'MemberExpression') return false;
  const { object, property } = node.callee;
  const owner = object.type === 'MemberExpression' ? object.property : object;
  return isNamed(property, 'get') && isNamed(owner, 'state');
}

/**
 * Returns a function that finds the operands of a node that may be unknown figures. Entries of the
 * strategy's state are only those that it multiplies or divides, as in `entry * 1.03`: elsewhere
 * code may count on a new one being 0. Pass the nodes in the order of the code.
 */
export function createOperandFinder(): (node: AnyNode) => AnyNode[] {
  const stateVariables = new Set<string>();
  const isStateEntry = (node: AnyNode) =>
    node.type === 'Identifier' ? stateVariables.has(node.name) : readsState(node);

  return (node) => {
    if (node.type === 'VariableDeclarator' && node.id.type === 'Identifier') {
      if (readsState(node.init)) stateVariables.add(node.id.name);
    }
    const isScaling = 'operator' in node && scalings.has(node.operator);
    return listOperands(node).filter(
      (operand) => !knownTypes.has(operand.type) && (isScaling || !isStateEntry(operand)),
    );
  };
}
