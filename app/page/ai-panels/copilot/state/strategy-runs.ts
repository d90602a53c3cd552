/** Starts, stops and changes lab strategies, as a reply has proposed. */
import type { StrategyRunDraft } from '../../../../shared/copilot-messages';
import {
  postPythonStrategy,
  postStrategyDeploy,
  postStrategyUndeploy,
} from '../../../foundation/api';
import { deployHere, reloadStrategies } from '../../../strategy-lab';
import type { Copilot } from '../types';
import { appendMessage } from './conversation';
import { confirmDraft } from './drafts';

export function confirmStrategyRun(copilot: Copilot, draft: StrategyRunDraft): Promise<void> {
  const { action, deployment, revision } = draft;
  const { id } = draft.strategy;
  const { t } = copilot.host.get();
  async function apply(): Promise<void> {
    const strategy = await (revision
      ? postPythonStrategy(revision)
      : action === 'start'
        ? // One that runs stays in its account.
          (draft.strategy.deployment?.active ? postStrategyDeploy : deployHere)(id, deployment)
        : postStrategyUndeploy(id));
    void reloadStrategies();
    const detectedAt = new Date().toISOString();
    const text = t(`copilot.strategyRun.${action}Done`, { name: strategy.name });
    appendMessage(copilot, 'assistant', text, {
      cards: [{ type: 'strategyLabResult', result: { change: 'updated', detectedAt, strategy } }],
      strategyIds: [id],
    });
  }
  return confirmDraft(copilot, draft, { apply, failureText: t('copilot.strategyRun.failed') });
}
