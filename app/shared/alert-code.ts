/** Checks the module of a copilot alert without running any of it. Server and page both use it. */
import {
  parse,
  type AnyNode,
  type AssignmentExpression,
  type BlockStatement,
  type Statement,
} from 'acorn';
import { blankStringsAndComments, findForbiddenCode, HIDDEN_GLOBALS } from './code-screen';
import { errorMessage } from './errors';
import { findForbiddenName } from './forbidden-names';

const DOES_NOT_COMPILE = 'Alert code does not compile.';

const otherAction = /sdk\.actions\.(?!(?:alert|log)(?![\w$]))[A-Za-z_$]/;
/** Also searched in strings, since an action names its type in one. */
const orderRoutingWord =
  /manual_approval|paper_order|live_order|cancel_order|close_position|submit_order|orderPayload/i;

/** Returns the first finding as a message for the user, or null when the code passes. */
export function validateWatchlistCopilotAlertCode(code: string): string | null {
  if (!code.trim()) return 'Alert code is empty.';
  const forbidden = findForbiddenCode(code, 'alert')?.message;
  if (forbidden) return forbidden;
  if (otherAction.test(blankStringsAndComments(code))) {
    return 'Alert code may only use sdk.actions.alert() or sdk.actions.log().';
  }
  if (orderRoutingWord.test(code)) {
    return 'Alert code must not create or reference order-routing actions.';
  }
  try {
    const module = parseModule(code);
    const forbiddenName = findForbiddenName(module, 'alert');
    if (forbiddenName) return forbiddenName;
    return exportsEvaluate(module.body)
      ? null
      : 'Alert code must export an evaluate(context, sdk) function.';
  } catch (error) {
    return errorMessage(error, DOES_NOT_COMPILE);
  }
}

/** Parses the code as the function body that the alert engine runs. Line numbers are preserved. */
function parseModule(code: string): BlockStatement {
  const parameters = ['module', 'exports', ...HIDDEN_GLOBALS].join();
  const source = `function alert(${parameters}) { "use strict"; ${code}\n}`;
  const [wrapper, ...outside] = parse(source, { ecmaVersion: 'latest' }).body;
  // Code that closes the wrapper's brace parses here, but isn't a valid function body.
  if (wrapper?.type !== 'FunctionDeclaration' || outside.length > 0) {
    throw new SyntaxError(DOES_NOT_COMPILE);
  }
  return wrapper.body;
}

function exportsEvaluate(statements: Statement[]): boolean {
  const functionNames = statements.flatMap(listFunctionNames);
  const isFunctionValue = (node: AnyNode) =>
    isFunction(node) || (node.type === 'Identifier' && functionNames.includes(node.name));

  const assignments = statements.flatMap((statement) =>
    statement.type === 'ExpressionStatement' ? listAssignments(statement.expression) : [],
  );
  const lastExport = assignments.findLastIndex(({ left }) => pathOf(left) === 'module.exports');
  const assignsLater = (path: string) =>
    assignments
      .slice(lastExport + 1)
      .some(({ left, right }) => pathOf(left) === path && isFunctionValue(right));

  if (assignsLater('module.exports.evaluate')) return true;
  const exported = assignments[lastExport]?.right;
  if (!exported) return assignsLater('exports.evaluate');
  if (exported.type !== 'ObjectExpression') return false;
  const evaluate = exported.properties
    .filter((property) => property.type === 'Property')
    .findLast(({ key, computed }) => keyName(key, computed) === 'evaluate');
  return evaluate?.kind === 'init' && isFunctionValue(evaluate.value);
}

function isFunction(node: AnyNode | null | undefined): boolean {
  return node?.type === 'FunctionExpression' || node?.type === 'ArrowFunctionExpression';
}

function listFunctionNames(statement: Statement): string[] {
  if (statement.type === 'FunctionDeclaration') return [statement.id.name];
  if (statement.type !== 'VariableDeclaration' || statement.kind !== 'const') return [];
  return statement.declarations.filter(({ init }) => isFunction(init)).map(({ id }) => pathOf(id));
}

/** In evaluation order. Each target of `a = b = value` is listed with that value. */
function listAssignments(node: AnyNode): AssignmentExpression[] {
  if (node.type === 'SequenceExpression') return node.expressions.flatMap(listAssignments);
  if (node.type !== 'AssignmentExpression' || node.operator !== '=') return [];
  const inner = listAssignments(node.right);
  return [...inner, { ...node, right: inner.at(-1)?.right ?? node.right }];
}

/** Returns the dotted name of a variable or member, such as `module.exports`. */
function pathOf(node: AnyNode): string {
  if (node.type === 'Identifier') return node.name;
  if (node.type !== 'MemberExpression') return '';
  return `${pathOf(node.object)}.${keyName(node.property, node.computed)}`;
}

function keyName(key: AnyNode, isComputed: boolean): string {
  if (key.type === 'Literal') return String(key.value);
  return key.type === 'Identifier' && !isComputed ? key.name : '';
}
