/** The documents in `app/knowledge`, each with the purpose that the prompt shows. */
const KNOWLEDGE_INDEX = {
  'product-overview.md': 'What Nimbrel is and how the copilot should act as the main product gate.',
  'nimbrel-philosophy.md':
    'Decision support, human control, simulation before risk, and trust principles.',
  'copilot-tone.md': 'Friendly, calm, concise response style.',
  'copilot-system-rules.md':
    'Navigation, action-first guidance, terminology, and confirmation rules.',
  'navigation-map.md': 'Which workspace to use and current routes.',
  'user-intents.md': 'Intent categories and priority rules.',
  'workspace-playbooks.md': 'What the AI can do inside each workspace.',
  'safety-rules.md': 'Risk boundaries and confirmation requirements.',
  'faq.md': 'Short answers for common product questions.',
  'opportunities.md': 'Intraday, swing, and investing opportunity behavior.',
  'strategy-lab.md':
    'Python-native research → backtest → tune → deploy workflow; signal-only deployment safety.',
  'client-strategies.md': 'The code of alerts and of strategies on live prices, with examples.',
  'portfolio-risk.md': 'Portfolio analysis, Simulation portfolio, and live-broker safety.',
  'ai-research.md': 'Company, sector, theme, fundamentals, news, and filings research.',
  'command-center.md':
    'Visible Trading Monitor navigation plus strategy, alert, automation, and execution status guidance.',
  'onboarding.md': 'Helping new or lost users take one useful next step.',
};

/**
 * Derived from the keys, so a misspelled document name fails to compile wherever a `KnowledgeDoc`
 * is expected.
 */
export type KnowledgeDoc = keyof typeof KNOWLEDGE_INDEX;

/**
 * `Object.keys` returns plain strings, hence the cast. These names keep the order in which the
 * index declares them, which is therefore also their order in the prompt.
 */
export const MARKDOWN_DOCS = Object.keys(KNOWLEDGE_INDEX) as KnowledgeDoc[];

/**
 * Lists the whole index, not just the selection, so that the model also learns which other
 * documents exist. An empty selection marks each one as available, and a duplicate in it changes
 * nothing.
 */
export function summarizeKnowledgeIndex(selectedDocs: readonly KnowledgeDoc[]): string {
  const lines = MARKDOWN_DOCS.map((file) => {
    const marker = selectedDocs.includes(file) ? 'selected' : 'available';
    // For example, `faq.md` without being selected gives `- faq.md (available): Short answers for
    // common product questions.` The tests match this format literally.
    return `- ${file} (${marker}): ${KNOWLEDGE_INDEX[file]}`;
  });
  return ['Knowledge files available on demand:', ...lines].join('\n');
}
