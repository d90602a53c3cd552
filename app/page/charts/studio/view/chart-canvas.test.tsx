import '../../../styles.css';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished } from 'vitest';
import { barsOf, openStudio } from '../fixtures/open-studio';
import { ChartCanvas } from './chart-canvas';

const onHover = () => {};

it('keeps the chart instance for live updates, and creates a new one for another symbol', async () => {
  const { server, run, state } = openStudio(barsOf([10]));
  const place = document.body.appendChild(document.createElement('div'));
  const root = createRoot(place);
  onTestFinished(() => {
    root.unmount();
    place.remove();
  });
  function draw() {
    flushSync(() => root.render(<ChartCanvas state={state()} onHover={onHover} />));
    return place.querySelector('canvas');
  }

  await run({ mode: 'realtime', barSize: '1 min' });
  const first = draw();
  server.emit('live-bar', { symbol: 'SOXL', barSize: '1 min', bar: barsOf([10, 11])[1] });
  expect(state().bars).toHaveLength(2);
  expect(draw()).toBe(first);
  await run({ symbol: 'AAPL' });
  expect(draw()).not.toBe(first);
});
