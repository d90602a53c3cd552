import type { MissionId } from '../../foundation/onboarding';
import type { Translate } from '../../foundation/i18n';
import type { Desk } from '../desk/desk';
import { askCopilot, openPortfolio, startStrategyIntro } from './workspace-actions';

/** Prepares the home screen for what the user chose in the first-run wizard. */
export function startMission(desk: Desk, mission: MissionId, t: Translate): void {
  if (mission === 'strategy') startStrategyIntro(desk);
  if (mission === 'portfolio') openPortfolio(desk);
  if (mission !== 'discover') return;
  const symbol = desk.list.get().selectedSymbol ?? '';
  askCopilot(desk, t('copilot.suggest.opportunities.prompt', { symbol }));
}
