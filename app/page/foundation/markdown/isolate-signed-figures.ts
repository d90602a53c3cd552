import type { TreeNode } from './tag-glossary-terms';

const signedFigure = /(?<![^\s(])[-+]\$?\d(?:[\d,.]*\d)?%?/g;

function isolateWithin(node: TreeNode): void {
  if (node.tagName === 'code') return;
  if (node.value) node.value = node.value.replace(signedFigure, '\u2066$&\u2069');
  node.children?.forEach(isolateWithin);
}

/** For the Markdown renderer: in right-to-left text, -0.61% would otherwise read 0.61%-. */
export const isolateSignedFigures = () => isolateWithin;
