import type { AiProviderId } from '../../../shared/ai-providers';

/** For narrow layouts. */
export const agentShortNames = { codex: 'Codex', claude: 'Claude', gemini: 'Gemini' } as const;

export const agentBrandColors: Record<AiProviderId, string> = {
  claude: '#d97757',
  codex: '#8b5cf6',
  gemini: '#62a8ff',
};

interface AgentLogoProps {
  agent: AiProviderId;
  /** Pixels. */
  size?: number;
}

/** Decorative: it is shown beside the tool's name, so screen readers skip it. */
export function AgentLogo({ agent, size = 64 }: AgentLogoProps) {
  return <img src={`/${agent}-mark.svg`} alt="" width={size} height={size} className="shrink-0" />;
}
