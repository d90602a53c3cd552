export { agentDisplayNames } from '../../../shared/ai-providers';
export { agentBrandColors, AgentLogo, agentShortNames } from './agent-looks';
export {
  readAiAuthoringProvider,
  resolveAiProviderPreference,
  resolveCopilotProviderPreference,
  saveAiAuthoringProvider,
  saveCopilotProvider,
} from './provider-preference';
