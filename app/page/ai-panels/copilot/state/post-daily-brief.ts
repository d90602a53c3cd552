import { fetchLatestDailyBriefing } from '../../../foundation/api';
import { writeBriefMarkdown } from '../../daily-brief/brief-markdown';
import type { Copilot } from '../types';
import { appendMessage, watchConversation } from './conversation';

/** Posts the latest stored brief, without calling an agent. */
export async function postDailyBriefToChat(copilot: Copilot): Promise<void> {
  const { t, language, getAccount } = copilot.host.get();
  const isSameConversation = watchConversation(copilot);
  appendMessage(copilot, 'user', t('copilot.suggest.dailyBriefing.label'));
  const text = await fetchLatestDailyBriefing(language).then(
    ({ briefing }) =>
      briefing ? writeBriefMarkdown(briefing, getAccount(), t) : t('copilot.dailyBriefing.none'),
    () => t('copilot.dailyBriefing.error'),
  );
  if (isSameConversation()) appendMessage(copilot, 'assistant', text);
}
