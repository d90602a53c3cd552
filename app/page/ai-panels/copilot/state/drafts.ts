/** Drafts wait for the user's confirmation until a later reply brings one of the same kind. */
import type { CopilotCard } from '../../../../shared/copilot-messages';
import { requestErrorText } from '../../../foundation/api';
import type { Copilot, DraftCard } from '../types';

export const isDraftCard = (card: CopilotCard): card is DraftCard => 'draft' in card;

/** Whether it proposes a change of the simulation account. */
export const isPortfolioCard = ({ type }: CopilotCard): boolean => type.startsWith('portfolio');

/** The draft's card loses its buttons. */
export function dropDraft({ chat }: Copilot, draft: object): void {
  chat.set(({ pendingDrafts }) => ({
    pendingDrafts: pendingDrafts.filter((card) => card.draft !== draft),
  }));
}

/** Carries out a confirmed draft, once. On a failure the draft stays pending. */
export async function confirmDraft(
  copilot: Copilot,
  draft: object,
  { apply, failureText }: { apply: () => Promise<void>; failureText: string },
): Promise<void> {
  const { chat } = copilot;
  if (chat.get().confirmingDrafts.includes(draft)) return;
  chat.set(({ confirmingDrafts }) => ({
    confirmingDrafts: [...confirmingDrafts, draft],
    errorText: null,
  }));
  try {
    await apply();
    dropDraft(copilot, draft);
  } catch (error) {
    chat.set({ errorText: requestErrorText(error, failureText) });
  } finally {
    chat.set(({ confirmingDrafts }) => ({
      confirmingDrafts: confirmingDrafts.filter((other) => other !== draft),
    }));
  }
}
