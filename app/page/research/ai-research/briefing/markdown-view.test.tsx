import { renderToStaticMarkup } from 'react-dom/server';
import { expect, it } from 'vitest';
import { I18nProvider } from '../../../foundation/i18n';
import { MarkdownView } from './markdown-view';

it('shows a link between millions of opening brackets at once', () => {
  const brackets = '['.repeat(1_000_000);
  const text = `${brackets}[SEC](https://www.sec.gov/)${brackets}`;
  const briefing = (
    <I18nProvider>
      <MarkdownView text={text} rtl={false} />
    </I18nProvider>
  );
  expect(renderToStaticMarkup(briefing).includes('>SEC</a>')).toBe(true);
});
