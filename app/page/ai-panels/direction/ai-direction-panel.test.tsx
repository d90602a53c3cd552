import type { ComponentProps } from 'react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { openPanelStage, type PanelStage } from '../fixtures/panel-stage';
import { AiDirectionPanel } from './ai-direction-panel';
import type { TrackedPrediction } from './prediction-card';

let stage: PanelStage;

const prediction: TrackedPrediction = {
  success: true,
  symbol: 'NVDA',
  provider: 'claude',
  model: '',
  language: 'en',
  contextMode: 'bars_only_ohlcv',
  generatedAt: '2026-03-05T19:07:09Z',
  horizonMinutes: 5,
  targetPercent: 0.5,
  referencePrice: 99.5,
  upTargetPrice: 100,
  downTargetPrice: 99,
  verdict: 'up_first',
  probabilities: { upFirst: 60, downFirst: 30, noEdge: 10 },
  summaryText: 'Buyers lead.',
  evidenceLines: [],
};

const show = (props: Partial<ComponentProps<typeof AiDirectionPanel>>) =>
  stage.show(
    <AiDirectionPanel
      symbol="NVDA"
      loading={false}
      failure={null}
      targetPercent="0.5"
      onProviderChange={vi.fn()}
      onHorizonChange={vi.fn()}
      onTargetPercentChange={vi.fn()}
      onGenerate={vi.fn()}
      provider="both"
      horizonMinutes={5}
      predictions={[prediction]}
      {...props}
    />,
  );

const cardText = () => page.getByRole('article').element().textContent;

beforeEach(() => {
  localStorage.clear();
  stage = openPanelStage({});
});
afterEach(() => stage.close());

it('shows one agent’s prediction along with the other’s error', () => {
  show({ failure: { message: 'Partial', httpStatus: 500, details: 'HTTP 500\ndetails: gone' } });
  expect(page.getByRole('alert').element().textContent).toBe('PartialHTTP 500\ndetails: gone');
  expect(cardText()).toContain('Claude Code2026-03-05 14:07:09 ET');
  expect(cardText()).toContain('Up First60%Down First30%No Edge10%');
  expect(cardText()).toContain('Reference Price$99.5000+0.5% Target$100.00-0.5% Target$99.0000');
});

const resolved = {
  status: 'resolved',
  expiresAtEt: '14:12:09 ET',
  priceAtResolution: 101,
} as const;

it.each<[TrackedPrediction['realtimeResolution'], string]>([
  [{ status: 'pending', expiresAtEt: null }, 'PendingActual: WaitingExpires: -- ETReference'],
  [
    { ...resolved, matched: true, actualVerdict: 'up_first' },
    'MatchedActual: Up touched firstExpires: 14:12:09 ETPrice: $101.00',
  ],
  [{ ...resolved, matched: false, actualVerdict: 'no_edge' }, 'MissedActual: No touch'],
])('shows the resolution %j', (realtimeResolution, text) => {
  show({ predictions: [{ ...prediction, realtimeResolution }] });
  expect(cardText()).toContain(text);
});
