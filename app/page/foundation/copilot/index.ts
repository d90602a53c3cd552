export { AlertProblemText } from './alert-problem-text';
export { showAlertProblems, useAlertProblems } from './alert-problems';
export {
  acknowledgeCopilotAlert,
  acknowledgeCopilotAlerts,
  armCopilotAlert,
  isPastAlertShown,
  loadCopilotAlerts,
  readStoredCopilotAlerts,
  storeCopilotAlert,
  subscribeCopilotAlerts,
  writeCopilotAlerts,
  type CopilotAlert,
} from './alert-store';
export { copilotAlertToStrategyDocument } from './alert-strategy';
export { coerceAlertText } from './alert-text';
export { formatAlertEnd, formatFiringTime } from './alert-times';
export {
  listConversationSummaries,
  loadCopilotConversations,
  newConversationId,
  newRecordId,
  removeStoredConversation,
  saveCurrentConversation,
  type ConversationSummary,
  type CopilotConversation,
  type StoredChatMessage,
} from './conversations';
export { PastAlertButtons } from './past-alert-buttons';
export { useCopilotAlerts } from './use-copilot-alerts';
