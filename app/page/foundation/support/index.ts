export { collectAppDiagnostics } from './app-diagnostics';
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
} from './support-fields';
