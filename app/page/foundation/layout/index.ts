export { AppLayout } from './app-layout';
export { navigationEntries } from './navigation-entries';
export { useMinuteClock } from './use-minute-clock';
export { refreshWorkspaceStatus } from './use-polled';
