/** Finds names in strategy and alert code that lead from any value to the page's own functions. */
import type { AnyNode } from 'acorn';
import { describeForbidden, type CodeKind } from './code-screen';

const forbiddenNames = ['constructor', '__proto__', 'prototype'];

function isNode(value: unknown): value is AnyNode {
  return typeof value === 'object' && value !== null && 'type' in value;
}

export function listChildNodes(node: AnyNode): AnyNode[] {
  return (Object.values(node).flat() as unknown[]).filter(isNode);
}

/** The text that an expression always has, such as `"con" + "structor"`, else null. */
function readConstantText(node: AnyNode): string | null {
  if (node.type === 'Literal') return typeof node.value === 'string' ? node.value : null;
  if (node.type === 'TemplateElement') return node.value.cooked ?? null;
  const isJoined =
    node.type === 'TemplateLiteral' || (node.type === 'BinaryExpression' && node.operator === '+');
  if (!isJoined) return null;
  const parts = listChildNodes(node)
    .sort((a, b) => a.start - b.start)
    .map(readConstantText);
  return parts.includes(null) ? null : parts.join('');
}

/** The constructor that a class declares is no forbidden one. */
function findName(node: AnyNode): string | null {
  if (node.type === 'MethodDefinition' && node.kind === 'constructor') return findName(node.value);
  const name = node.type === 'Identifier' ? node.name : readConstantText(node);
  if (name !== null && forbiddenNames.includes(name)) return name;
  for (const child of listChildNodes(node)) {
    const found = findName(child);
    if (found) return found;
  }
  return null;
}

/** Returns the message for the first forbidden name, also for a text that could serve as one. */
export function findForbiddenName(node: AnyNode, kind: CodeKind): string | null {
  const name = findName(node);
  return name && describeForbidden(`"${name}" is`, kind);
}
