export type MarkdownBlock =
  | { kind: 'heading'; level: number; text: string }
  | { kind: 'paragraph'; text: string }
  | { kind: 'bullets'; items: string[] }
  | { kind: 'numbers'; start: number; items: string[] };

function parseLine(line: string): MarkdownBlock {
  const [, marker, text = ''] = /^(#{1,6}|[-*]|\d+\.)\s+(.+)$/s.exec(line) ?? [];
  if (!marker) return { kind: 'paragraph', text: line };
  if (marker.startsWith('#')) return { kind: 'heading', level: marker.length, text };
  if (marker.endsWith('.')) return { kind: 'numbers', start: parseInt(marker), items: [text] };
  return { kind: 'bullets', items: [text] };
}

/** Splits a briefing into headings, lists and paragraphs. Any other Markdown stays plain text. */
export function parseMarkdownBlocks(markdown: string): MarkdownBlock[] {
  const blocks: MarkdownBlock[] = [];
  /** The block that the next line may extend. */
  let open: MarkdownBlock | undefined;
  // Agents sometimes escape their line breaks twice.
  for (const line of markdown.split(/\\n|\n/).map((text) => text.trim())) {
    if (!line) {
      open = undefined;
      continue;
    }
    const block = parseLine(line);
    if (open?.kind === 'paragraph' && block.kind === 'paragraph') {
      open.text += ` ${block.text}`;
    } else if (open && 'items' in open && block.kind === open.kind) {
      open.items.push(...block.items);
    } else {
      blocks.push(block);
      open = block;
    }
  }
  return blocks;
}
