import { expect, it } from 'vitest';
import { splitMarkdown } from './split-markdown';

it.each([
  ['between paragraphs', ['First one\n\n', 'Second']],
  ['no short text', ['One\n\nTwo']],
  ['no table', ['| a | b |\n| - | - |\n| 1 | 2 |']],
  ['after a code block, but not inside it', ['```py\nfirst = 1\n\nsecond = 2\n```\n\n', 'Text']],
  ['no list item with several paragraphs', ['- First item\n\n  goes on']],
  ['no nested code block', ['````md\n```\n\nText\n```\n````']],
  ['no list', ['1. First item\n\n1. Second item']],
  ['no text with link definitions', ['See [the filing][1].\n\n[1]: https://a.example']],
])('splits %s', (_, sections) => {
  expect(splitMarkdown(sections.join(''), 8)).toEqual(sections);
});
