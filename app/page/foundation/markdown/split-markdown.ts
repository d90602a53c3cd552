/** Link and footnote definitions apply to the whole text, and an HTML block may span blank lines. */
const wholeTextSyntax = /^ {0,3}<|\[[^\]\n]+\]:/m;
/** An indented line or a list item may continue the block before it. */
const continuation = /^(\s|([-+*]|\d+[.)])\s)/;

/**
 * Cuts Markdown between its blocks into sections of at least `minLength` characters, which render
 * the same one by one as together. Appending text leaves the earlier sections as they are.
 */
export function splitMarkdown(markdown: string, minLength: number): string[] {
  if (wholeTextSyntax.test(markdown)) return [markdown];
  const sections: string[] = [];
  let section = '';
  let openFence: string | undefined;
  for (const line of markdown.split(/^/m)) {
    const startsBlock = !openFence && !continuation.test(line) && section.endsWith('\n\n');
    if (startsBlock && section.length >= minLength) {
      sections.push(section);
      section = '';
    }
    if (!openFence) openFence = /^\s*(`{3,}|~{3,})/.exec(line)?.[1];
    else if (line.trim().startsWith(openFence)) openFence = undefined;
    section += line;
  }
  return [...sections, section];
}
