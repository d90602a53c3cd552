export { showBellEntries } from './bell-entries';
export { MarketClosedBanner } from './market-closed-banner';
export { MessageDialog } from './message-dialog';
export { NotificationBell } from './notification-bell';
export { UpdateDownloadProgress } from './update-download-progress';
export { UpdateReadyButton } from './update-ready-button';
export { useInAppMessages } from './use-in-app-messages';
