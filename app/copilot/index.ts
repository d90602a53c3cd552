export { registerCopilotRoutes } from './routes';
