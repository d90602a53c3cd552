export { agentBrandColors, AgentLogo } from './agent-logos';
export { agentDisplayNames, agentShortNames } from './agent-names';
export {
  readAiAuthoringProvider,
  resolveAiProviderPreference,
  resolveCopilotProviderPreference,
  saveAiAuthoringProvider,
  saveCopilotProvider,
} from './provider-preference';
