import { expect, it } from 'vitest';
import { splitMarkdown } from './split-markdown';

it.each([
  ['between paragraphs', ['First one\n\n', 'Second']],
  ['nowhere in a short text', ['One\n\nTwo']],
  ['nowhere in a table', ['| a | b |\n| - | - |\n| 1 | 2 |']],
  ['after a code block, not in it', ['```py\nfirst = 1\n\nsecond = 2\n```\n\n', 'Text']],
  ['nowhere before the rest of a list item', ['- First item\n\n  goes on']],
  ['nowhere in a nested code block', ['````md\n```\n\nText\n```\n````']],
  ['nowhere in a list', ['1. First item\n\n1. Second item']],
  ['nowhere between a link and its definition', ['See [the filing][1].\n\n[1]: https://a.example']],
])('cuts %s', (_, sections) => {
  expect(splitMarkdown(sections.join(''), 8)).toEqual(sections);
});
