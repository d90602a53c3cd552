import '../../styles.css';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { show } from '../fixtures/show';
import { BidiText, useI18n } from './index';

afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

function Example() {
  const { t, setLanguage } = useI18n();
  return (
    <>
      <p>{t('nav.watchList')}</p>
      {['he', 'en', 'fr'].map((code) => (
        <button key={code} onClick={() => setLanguage(code)}>
          {code}
        </button>
      ))}
    </>
  );
}

function documentState() {
  const { lang, dir, dataset } = document.documentElement;
  return [lang, dir, dataset['appLanguage'], dataset['appTextDirection']].join(' ');
}

describe('I18nProvider', () => {
  it.each([null, '', 'HE', 'fr'])(
    'defaults to English when %j is stored, without overwriting it',
    (stored) => {
      if (stored !== null) localStorage.setItem('app_language', stored);
      show(<Example />);
      expect(document.body.textContent).toContain('Watch List');
      expect(documentState()).toBe('en ltr en ltr');
      expect(localStorage.getItem('app_language')).toBe(stored);
    },
  );

  it('starts in the stored language, and switches all texts and the page direction', async () => {
    localStorage.setItem('app_language', 'he');
    show(<Example />);
    expect(document.body.textContent).toContain('רשימת מעקב');
    expect(documentState()).toBe('he ltr he rtl');
    expect(getComputedStyle(document.body).fontFamily).toMatch(/^"?Noto Sans Hebrew/);

    await page.getByRole('button', { name: 'fr' }).click();
    expect(document.body.textContent).toContain('רשימת מעקב');
    await page.getByRole('button', { name: 'en' }).click();
    await expect.element(page.getByText('Watch List')).toBeVisible();
    expect(documentState()).toBe('en ltr en ltr');
    expect(localStorage.getItem('app_language')).toBe('en');
  });

  it('works when storage is blocked', async () => {
    const blocked = () => {
      throw new DOMException('Blocked', 'SecurityError');
    };
    vi.spyOn(Storage.prototype, 'getItem').mockImplementation(blocked);
    vi.spyOn(Storage.prototype, 'setItem').mockImplementation(blocked);
    show(<Example />);
    await page.getByRole('button', { name: 'he' }).click();
    await expect.element(page.getByText('רשימת מעקב')).toBeVisible();
  });
});

describe('BidiText', () => {
  const text = (
    <BidiText as="p" data-testid="text" style={{ unicodeBidi: 'plaintext' }}>
      נקנו <b>AAPL</b> {12} <img alt="" />
    </BidiText>
  );

  it('isolates Latin text and figures at any depth in Hebrew', () => {
    localStorage.setItem('app_language', 'he');
    show(text);
    const shown = page.getByTestId('text').element() as HTMLElement;
    expect(shown.innerHTML).toBe('נקנו <b>\u2066AAPL\u2069</b> \u206612\u2069 <img alt="">');
    expect(shown.dir).toBe('rtl');
    expect(shown.style).toMatchObject({ textAlign: 'right', unicodeBidi: 'plaintext' });
  });

  it('leaves text unchanged in English', () => {
    show(text);
    const shown = page.getByTestId('text').element() as HTMLElement;
    expect(shown.textContent).toBe('נקנו AAPL 12 ');
    expect(shown.dir).toBe('ltr');
    expect(shown.style.textAlign).toBe('left');
  });
});
