export { AlertProblemText } from './alert-problem-text';
export {
  showAlertProblems,
  startAlertChecks,
  useAlertProblems,
  useAreAlertsChecked,
} from './alert-problems';
export {
  acknowledgeCopilotAlert,
  loadCopilotAlerts,
  readStoredCopilotAlerts,
  sortAlertsNewestFirst,
  subscribeCopilotAlerts,
  writeCopilotAlerts,
  type CopilotAlert,
} from './alert-store';
export { copilotAlertToStrategyDocument } from './alert-strategy';
export { coerceAlertText } from './alert-text';
export {
  listConversationSummaries,
  loadCopilotConversations,
  newConversationId,
  newRecordId,
  removeStoredConversation,
  saveCurrentConversation,
  type ConversationSummary,
  type StoredChatMessage,
} from './conversations';
export { useCopilotAlerts } from './use-copilot-alerts';
