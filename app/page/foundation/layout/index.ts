export { AppLayout } from './app-layout';
export { navigationEntries, type NavigationEntry } from './navigation-entries';
