export { collectAppDiagnostics, type AppDiagnostics } from './app-diagnostics';
export { normalizeSupportRoute, redactSupportText } from './redact-support-text';
export {
  captureOnboardingSnapshot,
  queueStrategyMetadataSync,
  queueWatchlistSummarySync,
  setSupportDataUser,
} from './support-data';
export {
  severityToPriority,
  supportCategoryOptions,
  supportSeverityOptions,
  type SupportCategory,
  type SupportPriority,
  type SupportSeverity,
} from './support-fields';
