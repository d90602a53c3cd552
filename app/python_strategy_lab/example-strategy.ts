import { existsSync, readFileSync } from 'node:fs';
import { createLogger } from '../platform/logger';
import { errorMessage } from '../shared/errors';
import { starterTexts } from '../shared/starter-texts';
import { EXAMPLE_STRATEGY } from './config';
import { listPythonStrategies, savePythonStrategy } from './storage/registry';

const logger = createLogger('StrategyLab');

/** Gives an empty lab one strategy to try. */
export function seedExampleStrategy(): void {
  try {
    if (listPythonStrategies().length > 0 || !existsSync(EXAMPLE_STRATEGY)) return;
    const { id } = savePythonStrategy({
      id: 'vwap-reclaim-demo',
      name: starterTexts['strategyLab.starters.example.name'].en,
      symbol: 'SOXL',
      barSize: '1 min',
      params: { risk_reward: 2, stop_buffer_pct: 0.001 },
      description: starterTexts['strategyLab.starters.example.description'].en,
      code: readFileSync(EXAMPLE_STRATEGY, 'utf8'),
    });
    logger.info(`Seeded example strategy "${id}".`);
  } catch (error) {
    logger.warn('Failed to seed example strategy:', errorMessage(error, 'unknown reason'));
  }
}
