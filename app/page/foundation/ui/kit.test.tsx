/*
 * Exercises the kit in a real browser with the app's styles loaded, because focus, native dialogs,
 * the clipboard, scrolling and text layout are what it checks. Most tests mount a small example
 * that holds the state an owner would hold, act on it by keyboard and mouse, and wait until the
 * page shows the expected result. `show` keeps the React root in a shared variable, so that the
 * hook can unmount it afterwards and a test can render into it again.
 */
import '../../styles.css';
import { StrictMode, useEffect, useState, type ReactNode } from 'react';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, describe, expect, it, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { Button, Dialog, Menu, Money, NumberField, Table, Tabs, Toast } from './index';

let root: Root | undefined;

function show(content: ReactNode) {
  const place = document.body.appendChild(document.createElement('div'));
  const newRoot = createRoot(place);
  root = newRoot;
  // The flush puts the content on the page before this returns, so a test can look up elements at
  // once. In development, strict mode also runs effects twice, which exposes a missing cleanup.
  flushSync(() => newRoot.render(<StrictMode>{content}</StrictMode>));
}

afterEach(() => {
  // Unmounting comes first, so that cleanups run while their elements still exist.
  root?.unmount();
  document.body.replaceChildren();
});

describe('Dialog', () => {
  function Example({ refuses = false }: { refuses?: boolean }) {
    const [open, setOpen] = useState(false);
    const [requests, setRequests] = useState(0);
    return (
      <>
        <Button onClick={() => setOpen(true)}>Open</Button>
        <output>{requests}</output>
        {open && (
          <Dialog
            title="Cancel orders?"
            closeLabel="Close"
            onClose={() => {
              setRequests((count) => count + 1);
              // An owner that refuses counts the request but leaves the dialog open.
              setOpen(refuses);
            }}
          >
            <Button>Keep</Button>
          </Dialog>
        )}
      </>
    );
  }

  it('traps the focus, restores it on Escape, and closes on a backdrop click', async () => {
    show(<Example />);
    const opener = page.getByRole('button', { name: 'Open' });
    await opener.click();
    const dialog = page.getByRole('dialog', { name: 'Cancel orders?' });
    await expect.element(dialog.getByRole('button', { name: 'Close' })).toHaveFocus();
    // The first button on the page is the opener, behind the dialog. Focusing it must have no
    // effect while the dialog is open.
    document.querySelector('button')?.focus();
    await expect.element(dialog.getByRole('button', { name: 'Close' })).toHaveFocus();

    await userEvent.keyboard('{Escape}');
    await expect.element(dialog).not.toBeInTheDocument();
    await expect.element(opener).toHaveFocus();
    // The `output` element has the status role. Its count shows that one Escape asked the owner to
    // close just once.
    await expect.element(page.getByRole('status')).toHaveTextContent('1');

    await opener.click();
    // A point near the left edge of the window, outside the dialog.
    await userEvent.click(document.documentElement, { position: { x: 5, y: 300 } });
    await expect.element(dialog).not.toBeInTheDocument();
  });

  it('stays open if its owner doesn’t close it, however often Escape is pressed', async () => {
    show(<Example refuses />);
    await page.getByRole('button', { name: 'Open' }).click();
    // Waits after each key press, since reopening a native dialog takes a moment.
    for (const asked of ['1', '2', '3']) {
      // One press isn't enough to test this: a browser may let a page prevent the closing of a
      // native dialog once, and close it on the next Escape regardless.
      await userEvent.keyboard('{Escape}');
      await expect.element(page.getByText(asked)).toBeInTheDocument();
    }
    await expect.element(page.getByRole('dialog')).toBeVisible();
  });
});

describe('Menu', () => {
  it('opens, moves and selects by keyboard, skipping disabled items', async () => {
    const chosen = vi.fn<(label: string) => void>();
    const item = (label: string, disabled = false) => ({
      label,
      disabled,
      onSelect: () => chosen(label),
    });
    show(
      <Menu
        label="Account"
        opener={(opener) => <Button {...opener}>Dana</Button>}
        items={[item('Settings', true), item('Report'), item('Sign out')]}
      />,
    );
    const opener = page.getByRole('button', { name: 'Dana' });
    const entry = (name: string) => page.getByRole('menuitem', { name });

    (opener.element() as HTMLElement).focus();
    await userEvent.keyboard('{Enter}');
    // Settings comes first but is disabled, so the focus starts on the second item.
    await expect.element(entry('Report')).toHaveFocus();
    await expect.element(opener).toHaveAttribute('aria-expanded', 'true');
    // Wraps around from the first enabled item to the last, and the next key wraps back.
    await userEvent.keyboard('{ArrowUp}');
    await expect.element(entry('Sign out')).toHaveFocus();
    await userEvent.keyboard('{ArrowDown}');
    await expect.element(entry('Report')).toHaveFocus();
    // Settings starts with the same letter, but typing must skip it as well.
    await userEvent.keyboard('s');
    await expect.element(entry('Sign out')).toHaveFocus();
    await userEvent.keyboard('{Escape}');
    await expect.element(opener).toHaveFocus();
    await expect.element(opener).toHaveAttribute('aria-expanded', 'false');
    expect(chosen).not.toHaveBeenCalled();

    // On the closed menu, the up arrow opens it at the last item, so Enter chooses that one.
    await userEvent.keyboard('{ArrowUp}{Enter}');
    expect(chosen.mock.calls).toEqual([['Sign out']]);
    await expect.element(opener).toHaveFocus();
  });
});

describe('Table', () => {
  it('moves and selects rows by keyboard, without affecting buttons in them', async () => {
    const removed = vi.fn<(symbol: string) => void>();
    function Example() {
      const [selected, setSelected] = useState('MSFT');
      return (
        <Table
          label="Positions"
          rows={['AAPL', 'MSFT', 'NVDA']}
          rowKey={(symbol) => symbol}
          selectedKey={selected}
          onSelect={setSelected}
          empty="None"
          columns={[
            { key: 'symbol', title: 'Symbol', cell: (symbol) => symbol },
            {
              key: 'remove',
              title: '',
              cell: (symbol) => <Button onClick={() => removed(symbol)}>Remove {symbol}</Button>,
            },
          ]}
        />
      );
    }
    show(<Example />);
    const row = (symbol: string) => page.getByRole('row', { name: symbol });
    // The selected row is the one that Tab reaches, although it isn't the first.
    await expect.element(row('MSFT')).toHaveAttribute('tabindex', '0');

    (row('MSFT').element() as HTMLElement).focus();
    // The second press finds no further row, so the focus stays on the last one instead of
    // wrapping.
    await userEvent.keyboard('{ArrowDown}{ArrowDown}');
    await expect.element(row('NVDA')).toHaveFocus();
    // Arrows move just the focus; the selection follows only when Space is pressed.
    await expect.element(row('MSFT')).toHaveAttribute('aria-selected', 'true');
    await userEvent.keyboard(' ');
    await expect.element(row('NVDA')).toHaveAttribute('aria-selected', 'true');

    await page.getByRole('button', { name: 'Remove AAPL' }).click();
    // The click left the focus on the button, so Enter presses it a second time. Neither may
    // select the row around it.
    await userEvent.keyboard('{Enter}');
    expect(removed.mock.calls).toEqual([['AAPL'], ['AAPL']]);
    await expect.element(row('NVDA')).toHaveAttribute('aria-selected', 'true');
  });
});

describe('Tabs', () => {
  it('switches by arrow keys, and keeps only the state of keepMounted tabs', async () => {
    function Example() {
      const [tab, setTab] = useState<'chat' | 'orders'>('chat');
      return (
        <Tabs
          label="Side"
          selected={tab}
          onSelect={setTab}
          tabs={[
            { id: 'chat', label: 'Chat', keepMounted: true, content: <input aria-label="Say" /> },
            { id: 'orders', label: 'Orders', content: <input aria-label="Price" /> },
          ]}
        />
      );
    }
    show(<Example />);
    await page.getByLabelText('Say').fill('hello');
    (page.getByRole('tab', { name: 'Chat' }).element() as HTMLElement).focus();
    await userEvent.keyboard('{ArrowRight}');
    await expect.element(page.getByRole('tab', { name: 'Orders' })).toHaveFocus();
    await page.getByLabelText('Price').fill('1');
    // Shift+Tab returns from the field to the selected tab, where the arrow keys work again.
    await userEvent.keyboard('{Shift>}{Tab}{/Shift}{ArrowLeft}');
    // The field is uncontrolled, so its text survives only if the element itself stays mounted.
    await expect.element(page.getByLabelText('Say')).toHaveValue('hello');
    await userEvent.keyboard('{End}');
    // This tab isn't kept mounted: the 1 typed before went away with its element.
    await expect.element(page.getByLabelText('Price')).toHaveValue('');
  });
});

describe('Figures', () => {
  it('keep their sign, colour and order in Hebrew text', async () => {
    show(
      <p lang="he" className="lang-text">
        רווח <Money value={-1234.5} form="signed" coloured /> היום,{' '}
        <Money value={-0.004} form="signed" coloured /> אתמול
      </p>,
    );
    const [loss, nothing] = page.getByText('$').elements() as [HTMLElement, HTMLElement];
    // The second amount rounds to zero, so it must lose its minus sign, and the colour of a loss
    // with it.
    expect([loss.textContent, nothing.textContent]).toEqual(['-$1,234.50', '$0.00']);
    expect(getComputedStyle(loss).color).toBe('rgb(255, 85, 119)');
    expect(getComputedStyle(nothing).color).not.toBe('rgb(255, 85, 119)');
    // Returns the left edge of one character, which requires the whole amount to be a single text
    // node.
    const placeOf = (index: number) => {
      const range = document.createRange();
      range.setStart(loss.firstChild!, index);
      range.setEnd(loss.firstChild!, index + 1);
      return range.getBoundingClientRect().left;
    };
    // Text that runs from right to left could move the sign or the currency to the other side. In
    // -$1,234.50, index 0 is the sign, 1 the dollar and 9 the last digit, and they must appear in
    // this order.
    expect(placeOf(0)).toBeLessThan(placeOf(1));
    expect(placeOf(1)).toBeLessThan(placeOf(9));
  });

  it('use tabular digits, so that live prices don’t change their width', async () => {
    show(
      <>
        <Money value={1111.11} />
        <Money value={8888.88} />
      </>,
    );
    // Otherwise the widths could be those of a fallback font.
    await document.fonts.ready;
    const [ones, eights] = page.getByText('$').elements() as [HTMLElement, HTMLElement];
    expect(ones.getBoundingClientRect().width).toBe(eights.getBoundingClientRect().width);
  });

  it('in a number field don’t change when the user scrolls over it', async () => {
    function Example() {
      const [price, setPrice] = useState('184.5');
      return (
        <div style={{ height: 3000 }}>
          <NumberField label="Price" step={0.01} value={price} onChange={setPrice} />
        </div>
      );
    }
    show(<Example />);
    const field = page.getByLabelText('Price');
    await field.click();
    await userEvent.wheel(field, { delta: { y: 100 } });
    await expect.element(field).toHaveValue(184.5);
    await expect.poll(() => window.scrollY).toBeGreaterThan(0);
    // Checked again once the page has scrolled, since the first check could pass before the wheel
    // took effect.
    await expect.element(field).toHaveValue(184.5);
  });

  // A comma followed by exactly three digits groups thousands, except after a lone zero: 1,250
  // becomes 1250, but 0,125 becomes 0.125 and 187,50 becomes 187.5. When typed, the comma turns
  // into a dot at once, so 1,250 reads 1.25 until its last digit makes it 1250. In the last case
  // the comma follows a dot, so the dot is the one that groups.
  it.each([
    ['187,50', 187.5],
    ['0,125', 0.125],
    ['1,250', 1250],
    ['1,250.50', 1250.5],
    // Typed, its dot is a decimal point before the comma comes.
    ['1.250,50', 1250.5, 'pasted'],
  ])('in a number field may have commas: %s', async (text, value, way = 'typed or pasted') => {
    function Example() {
      const [price, setPrice] = useState('');
      return (
        <>
          <input aria-label="Note" defaultValue={text} />
          <NumberField label="Price" value={price} onChange={setPrice} />
        </>
      );
    }
    show(<Example />);
    const field = page.getByLabelText('Price');
    await field.click();
    if (way !== 'pasted') {
      await userEvent.keyboard(text);
      await expect.element(field).toHaveValue(value);
      await userEvent.clear(field);
    }
    // Pasting needs real clipboard content, so the text is copied from a plain field, which
    // accepts any characters.
    await userEvent.tripleClick(page.getByLabelText('Note'));
    await userEvent.copy();
    await field.click();
    await userEvent.paste();
    await expect.element(field).toHaveValue(value);
  });
});

describe('Toast', () => {
  it('dismisses itself although its owner re-renders, but not while hovered', async () => {
    const dismissed = vi.fn<() => void>();
    function Example({ durationMs }: { durationMs?: number }) {
      const [, setTick] = useState(0);
      useEffect(() => {
        // Each tick passes the toast a new `onDismiss` function. If that restarted its timer, 300
        // ms would never elapse between ticks of 100 ms.
        const timer = setInterval(() => setTick((tick) => tick + 1), 100);
        return () => clearInterval(timer);
      }, []);
      return (
        <Toast
          title="Filled"
          dismissLabel="Dismiss"
          onDismiss={() => dismissed()}
          durationMs={durationMs}
        />
      );
    }
    show(<Example />);
    await page.getByText('Filled').hover();
    // Starts the timer only now, so that it can't expire before a slow hover.
    root!.render(
      <StrictMode>
        <Example durationMs={300} />
      </StrictMode>,
    );
    // Longer than the duration, so without the hover the toast would be gone by now.
    await new Promise((resolve) => setTimeout(resolve, 500));
    expect(dismissed).not.toHaveBeenCalled();
    await userEvent.unhover(page.getByText('Filled'));
    await expect.poll(() => dismissed.mock.calls.length).toBe(1);
  });
});
