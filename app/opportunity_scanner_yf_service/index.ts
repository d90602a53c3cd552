export { serveScannerAlerts } from './alerts';
export { readScannerConfig } from './config';
export { registerScannerRoutes } from './routes';
export { createYfOpportunityScannerService } from './service';
