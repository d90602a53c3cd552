import { afterEach, expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { holdChart } from './hold-chart';

function addBox(parent: HTMLElement, style: string): HTMLElement {
  const box = parent.appendChild(document.createElement('div'));
  box.style.cssText = `flex-shrink: 0; ${style}`;
  return box;
}

let release = () => {};
afterEach(() => {
  release();
  document.body.replaceChildren();
});

function openColumn() {
  const column = addBox(
    document.body,
    'display: flex; flex-direction: column; gap: 12px; height: 400px; padding: 12px; overflow-y: auto',
  );
  const briefing = addBox(column, 'height: 44px; overflow-anchor: none');
  const notices = addBox(column, 'position: sticky; top: 0; overflow-anchor: none');
  const chart = addBox(column, 'height: 900px');
  release = holdChart(column, { briefing, notices, chart });
  return { column, briefing, notices, chart };
}

// The first one would just touch the chart.
test.each([68, 90])(
  'a notice of %i pixels above the chart leaves its toolbar uncovered',
  async (height) => {
    const { column, notices, chart } = openColumn();
    const distance = () =>
      chart.getBoundingClientRect().top - notices.getBoundingClientRect().bottom;
    notices.style.height = `${height}px`;
    await expect.poll(() => column.scrollTop).toBeGreaterThan(0);
    await expect.poll(distance).toBe(12);

    // Scrolled away by the user, the chart stays where it is.
    column.scrollTop = 500;
    const top = chart.getBoundingClientRect().top;
    notices.style.height = `${height + 30}px`;
    await expect.poll(() => column.scrollTop).toBe(530);
    expect(chart.getBoundingClientRect().top).toBe(top);
  },
);

test('a finished briefing scrolls only those who have turned to something else', async () => {
  const { column, briefing, chart } = openColumn();
  const top = () => chart.getBoundingClientRect().top;
  const before = top();
  await userEvent.click(briefing);
  briefing.style.height = '344px';
  await expect.poll(top).toBe(before + 300);
  expect(column.scrollTop).toBe(0);

  await userEvent.click(chart, { position: { x: 1, y: 1 } });
  briefing.style.height = '444px';
  await expect.poll(() => column.scrollTop).toBe(100);
  expect(top()).toBe(before + 300);
});
