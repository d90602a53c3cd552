import '../styles.css';
import { useState } from 'react';
import { flushSync } from 'react-dom';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { I18nProvider } from '../foundation/i18n';
import { DrawingToolbar, type DrawingTool } from './drawing-toolbar';

let root: Root;
afterEach(() => root.unmount());

/** A chart on which each click with the trendline tool sets the start point. */
function Chart({ disabled, onClear }: { disabled?: boolean; onClear: () => void }) {
  const [tool, setTool] = useState<DrawingTool | null>(null);
  const [pending, setPending] = useState(false);
  return (
    <>
      <DrawingToolbar
        activeTool={tool}
        hasDrawings={pending}
        hasPendingTrendline={pending}
        disabled={disabled}
        onToolChange={setTool}
        onClearDrawings={onClear}
      />
      <button onClick={() => setPending(true)}>Draw</button>
    </>
  );
}

const button = (name: string) => page.getByRole('button', { name, exact: true });
const pressed = () =>
  [...document.querySelectorAll<HTMLElement>('[aria-pressed=true]')].map(({ title }) => title);

function show(disabled?: boolean) {
  const onClear = vi.fn();
  root = createRoot(document.body.appendChild(document.createElement('div')));
  flushSync(() =>
    root.render(
      <I18nProvider>
        <Chart disabled={disabled} onClear={onClear} />
      </I18nProvider>,
    ),
  );
  return onClear;
}

it('switches between pointer and tools, and clears an unfinished trendline', async () => {
  const onClear = show();
  expect(pressed()).toEqual(['Pointer']);
  await button('Trendline').click();
  expect(pressed()).toEqual(['Trendline']);
  await expect.element(button('Clear drawings')).toBeDisabled();

  await button('Draw').click();
  expect(pressed()).toEqual(['Trendline: click endpoint']);
  await button('Clear drawings').click();
  expect(onClear).toHaveBeenCalledOnce();

  await button('Trendline: click endpoint').click();
  expect(pressed()).toEqual(['Pointer']);
  await button('Note').click();
  await button('Pointer').click();
  expect(pressed()).toEqual(['Pointer']);
});

it('is disabled while the chart loads', () => {
  show(true);
  expect(document.querySelectorAll('[role=group] :disabled')).toHaveLength(5);
});
