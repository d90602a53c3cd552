/*
 * Tests the news panel in a real browser page, mostly through what a user can see and click. The
 * helpers build small items and setups, and `show` renders the panel with defaults that a test
 * overrides. Calling `show` again stands for new props arriving from the parent, which is how the
 * tests check that state such as the toggle or a typed draft survives. Every test gets a fresh
 * stage and an empty localStorage. The last test calls the age formatter directly.
 */
import type { ComponentProps } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import type { RealtimeNewsFeedItem, RealtimeNewsSetupStatus } from '../../../shared/realtime-news';
import { createTranslate } from '../../foundation/i18n/translate';
import { openPanelStage, type PanelStage } from '../fixtures/panel-stage';
import { formatRelativeTime } from './news-texts';
import { RealtimeNewsPanel } from './realtime-news-panel';

type Props = Partial<ComponentProps<typeof RealtimeNewsPanel>>;

let stage: PanelStage;

/**
 * The title doubles as the uid, so two items with the same title count as the same headline. The
 * cast allows the fields that a test doesn't need to be missing.
 */
const item = (title: string, fields: Partial<RealtimeNewsFeedItem> = {}) =>
  ({ itemUid: title, title, sourceName: 'Wire', entryUrl: '', ...fields }) as RealtimeNewsFeedItem;

/**
 * Returns a new object at each call, so repeated calls also test that equal contents with a new
 * identity change nothing.
 */
const setupIn = (state: RealtimeNewsSetupStatus['state'], handles = ['Saved']) =>
  ({ state, handles, defaultHandles: ['Default'] }) as RealtimeNewsSetupStatus;

/**
 * The given props come last and replace the defaults: a connected setup, no error and one
 * headline.
 */
const show = (props: Props = {}) =>
  stage.show(
    <RealtimeNewsPanel
      loading={false}
      refreshing={false}
      errorCode={null}
      brief={null}
      setupBusy={false}
      publisherOptions={[]}
      selectedPublisherId=""
      onPublisherChange={vi.fn()}
      onRefresh={vi.fn()}
      onOpenSettings={vi.fn()}
      onSetupSave={vi.fn()}
      onSetupConnect={vi.fn()}
      items={[item('First')]}
      setup={setupIn('connected')}
      {...props}
    />,
  );

/**
 * The panel's toggle is the first button in the page. Locators look their element up at each use,
 * so this one can be made before anything is rendered.
 */
const header = page.getByRole('button').first();
const button = (name: string) => page.getByRole('button', { name, exact: true });

/**
 * The click toggles the panel, so this works only while it is collapsed.
 */
async function open(props: Props) {
  show(props);
  await header.click();
}

beforeEach(() => {
  localStorage.clear();
  stage = openPanelStage({});
});
afterEach(() => stage.close());

it('expands when a new headline arrives, but not for the first one', () => {
  const isOpen = () => header.element().ariaExpanded === 'true';
  show({ items: [] });
  // The first headline after an empty list is only remembered; 'Second' then replaces a known one,
  // and that opens the panel.
  show();
  expect(isOpen()).toBe(false);
  show({ items: [item('Second'), item('First')] });
  expect(isOpen()).toBe(true);
});

it('links only http addresses, and shows markup as plain text', async () => {
  await open({
    items: [
      item('Web', { originUrl: 'https://example.com/a' }),
      item('Script', { entryUrl: 'javascript:alert(1)//https://example.com' }),
      item('<img src="https://example.com/x.png">', { entryUrl: 'file:///etc/passwd' }),
    ],
  });
  // 'Web' has an empty entryUrl, so its link also shows the fallback to originUrl.
  expect([...document.links].map(({ href }) => href)).toEqual(['https://example.com/a']);
  expect(document.images).toHaveLength(0);
  await expect.element(page.getByRole('heading', { name: /^<img/ })).toBeVisible();
});

it.each<[string, Props, boolean]>([
  ['connected with headlines', {}, false],
  ['the setup is unknown', { setup: null, items: [] }, false],
  ['connected without headlines', { items: [] }, true],
  ['signed out', { setup: setupIn('needs_login') }, true],
  ['a refresh found no session', { errorCode: 'x_login_required' }, true],
  ['a publisher is chosen', { setup: setupIn('error'), selectedPublisherId: 'wire' }, false],
  ['still loading', { setup: setupIn('error'), loading: true }, false],
])(
  'shows the available headlines, the setup if needed, and the error: %s',
  async (_, props, isSetup) => {
    const failure = 'The sign-in at X was not completed. Try again.';
    // A row's own errorCode replaces the default one, while the reason stays the same.
    await open({ errorCode: 'x_login_failed', errorReason: failure, ...props });
    expect(page.getByText('Add live X headlines').query() !== null).toBe(isSetup);
    // The rows that set `items` set an empty list, so the headline is expected exactly where they
    // leave it out.
    expect(page.getByRole('heading', { name: 'First' }).query() !== null).toBe(!props.items);
    const alert = page.getByRole('alert').query()?.textContent;
    // The setup itself asks for the sign-in.
    expect(alert).toBe(props.errorCode ? undefined : failure);
  },
);

it('saves only valid accounts, and keeps what is typed when the saved accounts change', async () => {
  const onSetupSave = vi.fn();
  const props = () => ({ setup: setupIn('needs_login'), onSetupSave });
  await open(props());
  await button('Edit').click();
  // One good name doesn't help: a single invalid one disables both buttons.
  await page.getByRole('textbox').fill('fine, not valid');
  await expect.element(page.getByRole('alert')).toHaveTextContent('Invalid X handles: not valid');
  await expect.element(button('Save accounts')).toBeDisabled();
  await expect.element(button('Connect X in Chrome')).toBeDisabled();
  // Expects the '@' to be dropped, and 'alpha' to count as a repeat of 'Alpha', whose spelling is
  // kept.
  await page.getByRole('textbox').fill('@Alpha, alpha\nbeta_1');
  show(props());
  await button('Save accounts').click();
  expect(onSetupSave).toHaveBeenCalledWith(['Alpha', 'beta_1']);
  await button('Edit').click();
  await page.getByRole('textbox').fill('gamma');
  // Here the saved accounts really change during an edit, and the draft must still stay.
  show({ setup: setupIn('needs_login', ['Alpha', 'beta_1']) });
  await expect.element(page.getByRole('textbox')).toHaveValue('gamma');
  await button('Cancel').click();
  await expect.element(page.getByText('@beta_1')).toBeVisible();
  // With no edit open, the card must follow the saved accounts.
  show({ setup: setupIn('needs_login', ['Other']) });
  await expect.element(page.getByText('@Other')).toBeVisible();
});

it('switches to Hebrew when translations arrive, until the user switches back', async () => {
  localStorage.setItem('app_language', 'he');
  await open({});
  // The panel opened without translations and so in the original language; the first translated
  // title switches it over.
  show({ items: [item('First', { titleHe: 'ראשון' })] });
  await expect.element(page.getByRole('heading')).toHaveTextContent('ראשון');
  await button(createTranslate('he')('common.english')).click();
  await expect.element(page.getByRole('heading')).toHaveTextContent('First');
});

it('renders headings, bullets and paragraphs of the brief', async () => {
  // Has leading blanks, a '\r' and a double blank line, which must come out as four lines with a
  // single empty one.
  const overviewMarkdown = '\n\n## Movers\r\n- Chips up\n\n\nCalm day';
  const counts = { latestPerFeed: 5, sourceCount: 2, itemCount: 9 };
  const origin = { generatedAtUtc: null, provider: 'codex_cli', model: '' };
  await open({ brief: { ...counts, ...origin, overviewMarkdown, overviewMarkdownHe: '' } });
  await button('Show AI brief').click();
  const heading = page.getByRole('heading', { name: 'Movers' });
  await expect.element(heading).toBeVisible();
  const lines = heading.element().parentElement!.children;
  expect([...lines].map((line) => line.textContent)).toEqual([
    'Movers',
    'Chips up',
    '',
    'Calm day',
  ]);
});

// Covers a time in the future and the rounding at each unit: 59.5 minutes round to 60, which
// becomes 1 hour, and 23.5 hours round to 24, which becomes 1 day.
it.each([
  [-500, 'just now'],
  [90, '2m ago'],
  [59.5 * 60, '1h ago'],
  [23.5 * 3600, '1d ago'],
])('formats an age of %d seconds as %s', (seconds, text) => {
  const time = '2026-03-02T15:00:00Z';
  expect(formatRelativeTime(time, Date.parse(time) + seconds * 1000, createTranslate('en'))).toBe(
    text,
  );
});
