export { AppProviders } from './app-providers';
export { reportStrayErrors, reportWebVitals } from './page-reports';
