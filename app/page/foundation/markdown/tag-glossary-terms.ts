import { glossaryTerms, type GlossaryTerm } from './glossary-terms';

/** The subset of the renderer's element tree that our plugins use. */
export interface TreeNode {
  type: string;
  tagName?: string;
  value?: string;
  properties?: Record<string, unknown>;
  children?: TreeNode[];
}

const gap = /[\s-]+/g;
const normalizePhrase = (text: string) => text.toLowerCase().replace(gap, ' ').trim();

const termsByPhrase = new Map<string, GlossaryTerm>(
  glossaryTerms.flatMap((term) =>
    term.phrases.map((phrase) => [normalizePhrase(phrase), term] as const),
  ),
);

/** The longest phrase comes first, so that "bracket order" isn't found as "bracket". */
const phrases = [...termsByPhrase.keys()]
  .sort((left, right) => right.length - left.length)
  .map((phrase) => phrase.replaceAll(' ', String.raw`[\s-]+`));
const phrasePattern = new RegExp(String.raw`(?<![\w-])(?:${phrases.join('|')})(?![\w-])`, 'gi');

/** Text in these tags is a link, a name or code, not prose. */
const skippedTags = new Set(['a', 'code', 'pre', 'script', 'style']);

/** Splits text at the first occurrence of each glossary term; null when there are none. */
function cutText(text: string, taggedIds: Set<string>): TreeNode[] | null {
  const pieces: TreeNode[] = [];
  let end = 0;
  for (const { 0: phrase, index } of text.matchAll(phrasePattern)) {
    const term = termsByPhrase.get(normalizePhrase(phrase));
    if (!term || taggedIds.has(term.id)) continue;
    taggedIds.add(term.id);
    if (index > end) pieces.push({ type: 'text', value: text.slice(end, index) });
    pieces.push({
      type: 'element',
      tagName: 'dfn',
      properties: { dataGlossaryId: term.id },
      children: [{ type: 'text', value: phrase }],
    });
    end = index + phrase.length;
  }
  if (pieces.length === 0) return null;
  if (end < text.length) pieces.push({ type: 'text', value: text.slice(end) });
  return pieces;
}

function tagChildren(node: TreeNode, taggedIds: Set<string>): void {
  if (!node.children || skippedTags.has(node.tagName ?? '')) return;
  node.children = node.children.flatMap((child) => {
    if (child.type === 'text') return cutText(child.value ?? '', taggedIds) ?? child;
    tagChildren(child, taggedIds);
    return child;
  });
}

/** Returns a tree transform that marks the first use of each term not yet in `taggedIds`, and adds it. */
export function tagGlossaryTerms(taggedIds: Set<string>) {
  return (root: TreeNode): void => tagChildren(root, taggedIds);
}
