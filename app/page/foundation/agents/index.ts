export { agentBrandColors, AgentLogo } from './agent-logos';
export {
  readAiAuthoringProvider,
  resolveAiProviderPreference,
  resolveCopilotProviderPreference,
  saveAiAuthoringProvider,
  saveCopilotProvider,
} from './provider-preference';
