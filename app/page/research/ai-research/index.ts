export { AiResearchPage } from './ai-research-page';
