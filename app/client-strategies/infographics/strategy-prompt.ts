import type { ClientStrategyDocument } from '../../shared/client-strategies';
import { readText } from '../../shared/value-readers';
import { STRATEGIES_FILE } from '../config';
import { GENERATED_INFOGRAPHIC_DIR } from './files';

export function titleOf({ name, summary, id }: ClientStrategyDocument): string {
  return readText(name) || readText(summary) || readText(id);
}

/** Codex reads the strategy's description from the strategies file. */
export function buildStrategyInfographicPrompt(
  strategy: ClientStrategyDocument,
  outputPath: string,
): string {
  return [
    'Use imagegen tool:',
    'Create a polished, easy-to-read trading strategy infographic that explains the strategy in about 30 seconds of reading.',
    'Strategy name:',
    titleOf(strategy),
    `Find strategy explanation here: ${STRATEGIES_FILE}`,
    `Save image to: ${outputPath}`,
    '',
    'Path validation:',
    `- The app shorthand /data/strategies.json maps to: ${STRATEGIES_FILE}`,
    `- The app shorthand /public/src/images/generated maps to: ${GENERATED_INFOGRAPHIC_DIR}`,
    '- Use the matching strategy by id/name from the strategies JSON.',
    '- Generate a raster image file only. Do not edit source code or create extra app files.',
    '- Keep the infographic provider-neutral; do not mention Codex.',
  ].join('\n');
}
