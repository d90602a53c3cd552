/**
 * Cuts Markdown between its blocks into sections of at least `minLength` characters. More text only
 * ever changes the last section, so the others needn't be parsed again while an answer streams.
 */
export function splitMarkdown(markdown: string, minLength: number): string[] {
  const sections: string[] = [];
  let section = '';
  let isInFence = false;
  for (const line of markdown.split(/^/m)) {
    // An indented line continues the block before it.
    const startsBlock = !isInFence && /^\S/.test(line) && section.endsWith('\n\n');
    if (startsBlock && section.length >= minLength) {
      sections.push(section);
      section = '';
    }
    if (/^\s*(```|~~~)/.test(line)) isInFence = !isInFence;
    section += line;
  }
  return [...sections, section];
}
