/** Shared by the install scripts of both platforms: vendor addresses and messages. */
import type { AiProviderId } from '../../shared/ai-providers';

export interface AgentInstaller {
  /** The whole script as one line. */
  command: string;
  /** A shorter form for display. */
  displayCommand: string;
  shell: 'Terminal' | 'powershell';
}

export interface InstallPlan {
  name: string;
  /** The command that the vendor's script installs. */
  executable: string;
  /** Address of the vendor's install script without `.sh` or `.ps1`. No setting overrides it. */
  scriptUrl: string;
  announcement: string[];
  /** The command's name in messages about the version check. */
  checkedCommand: string;
  signInPrompt: string[];
}

const signInThere = 'A browser window may open. Complete sign-in there, then return to Nimbrel.';

const announce = (product: string, name: string) => [
  `Nimbrel will install ${product} for you.`,
  `After installation, this window will open ${name} sign-in.`,
];

export const installPlans: Record<AiProviderId, InstallPlan> = {
  claude: {
    name: 'Claude Code',
    executable: 'claude',
    scriptUrl: 'https://claude.ai/install',
    announcement: announce('Claude Code CLI', 'Claude Code'),
    checkedCommand: 'the claude command',
    signInPrompt: [
      'Next: sign in with your Claude account.',
      'Choose the Claude Code authentication option that matches your plan, complete sign-in, then return to Nimbrel.',
    ],
  },
  codex: {
    name: 'Codex',
    executable: 'codex',
    scriptUrl: 'https://chatgpt.com/codex/install',
    announcement: announce('Codex CLI', 'Codex'),
    checkedCommand: 'the codex command',
    signInPrompt: ['Next: sign in with your ChatGPT account.', signInThere],
  },
  gemini: {
    name: 'Gemini',
    executable: 'agy',
    scriptUrl: 'https://antigravity.google/cli/install',
    announcement: announce('Gemini', 'Gemini'),
    checkedCommand: 'the command',
    signInPrompt: ['Next: sign in with your Google account.', signInThere],
  },
};

export const installMessages = {
  notFound: ({ name, executable }: InstallPlan) =>
    `${name} installed, but the ${executable} command was not found yet.`,
  checking: ({ name, checkedCommand }: InstallPlan) =>
    `${name} is installed. Checking ${checkedCommand} now...`,
  checkFailed: ({ name, checkedCommand }: InstallPlan) =>
    `${name} installed, but ${checkedCommand} did not run successfully yet.`,
  signInIncomplete: ({ name, executable }: InstallPlan) =>
    `${name} exited before sign-in completed. Run ${executable} again in this window if needed.`,
  importing: 'Importing existing Gemini CLI settings if available...',
  nothingImported: 'No existing Gemini CLI settings were imported. Continuing setup.',
  codexPrompt: 'If Codex opens its normal screen, follow the ChatGPT sign-in prompt now.',
  done: 'All set. You can return to Nimbrel and continue.',
};
