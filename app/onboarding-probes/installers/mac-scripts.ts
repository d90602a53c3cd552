/** The bash scripts that install an agent tool on macOS. They must run on its bash 3.2. */
import type { AiProviderId } from '../../shared/ai-providers';
import { installMessages as messages, installPlans, type AgentInstaller } from './plans';

const quoteBashString = (text: string): string => `'${text.replaceAll("'", "'\\''")}'`;

const print = (line: string) => `echo ${quoteBashString(line)}`;
const printParagraph = (...lines: string[]) => ['echo', ...lines.map(print)];

/** Sets `$tool` to the installed command, or stops. */
function findTool(agent: AiProviderId): string[] {
  const plan = installPlans[agent];
  const { executable } = plan;
  const folder = agent === 'codex' ? '${CODEX_INSTALL_DIR:-$HOME/.local/bin}' : '$HOME/.local/bin';
  const names = agent === 'gemini' ? [executable, 'antigravity'] : [executable];
  const search = names.map((name) => `command -v ${name}`).join(' || ');
  const notFound = `${messages.notFound(plan)} Open a new terminal and run: ${executable}`;
  return [
    `folder="${folder}"`,
    'export PATH="$folder:$PATH"',
    'hash -r',
    `tool="$folder/${executable}"`,
    `[ -x "$tool" ] || tool="$(${search})" || { ${print(notFound)}; exit 1; }`,
  ];
}

const importGeminiSettings = [
  ...printParagraph(messages.importing),
  `"$tool" plugin import gemini || ${print(messages.nothingImported)}`,
];

export function buildMacInstaller(agent: AiProviderId): AgentInstaller {
  const plan = installPlans[agent];
  const isCodex = agent === 'codex';
  const install = `curl -fsSL ${plan.scriptUrl}.sh | ${isCodex ? 'CODEX_NON_INTERACTIVE=1 sh' : 'bash'}`;
  const signIn = isCodex
    ? `"$tool" --login || "$tool" login || { ${print(messages.codexPrompt)}; "$tool"; }`
    : `"$tool" || ${print(messages.signInIncomplete(plan))}`;
  const statements = [
    // Without pipefail a failed download would pass for an empty script that succeeded.
    'set -e -o pipefail',
    ...printParagraph(...plan.announcement),
    install,
    ...findTool(agent),
    ...printParagraph(messages.checking(plan)),
    '"$tool" --version',
    ...(agent === 'gemini' ? importGeminiSettings : []),
    ...printParagraph(...plan.signInPrompt),
    signIn,
    ...printParagraph(messages.done),
  ];
  return {
    command: statements.join('; '),
    displayCommand: `${install}; ${isCodex ? 'codex --login' : plan.executable}`,
    shell: 'Terminal',
  };
}

/** What Terminal opens: runs the payload, removes its folder and keeps the window open. */
export function buildMacWrapper(payloadFile: string, folder: string): string {
  return `#!/bin/bash
payload=${quoteBashString(payloadFile)}
folder=${quoteBashString(folder)}
if [ ! -f "$payload" ]; then
  echo
  echo 'Installer script is missing. Please return to Nimbrel and try again.'
  exit 1
fi
/bin/bash "$payload"
status=$?
rm -rf "$folder"
echo
echo "Installer finished with exit code $status. You can return to Nimbrel."
printf 'Press Return to close this window...'
read -r
exit "$status"
`;
}
