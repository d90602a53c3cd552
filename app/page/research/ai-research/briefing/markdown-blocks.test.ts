import { expect, it } from 'vitest';
import { parseMarkdownBlocks } from './markdown-blocks';

it('splits a briefing into headings, lists and paragraphs', () => {
  const text = '## Thesis\r\nOne\n  two\\n- a\n* b\n\n- c\n3. d\n4. e\n####### f\n**g** | h |';
  expect(parseMarkdownBlocks(text)).toEqual([
    { kind: 'heading', level: 2, text: 'Thesis' },
    { kind: 'paragraph', text: 'One two' },
    { kind: 'bullets', items: ['a', 'b'] },
    { kind: 'bullets', items: ['c'] },
    { kind: 'numbers', start: 3, items: ['d', 'e'] },
    { kind: 'paragraph', text: '####### f **g** | h |' },
  ]);
});
