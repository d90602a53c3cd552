/** The scripts that install an agent tool on Windows. They must run on Windows PowerShell 5.1. */
import type { AiProviderId } from '../../shared/ai-providers';
import { installMessages as messages, installPlans, type AgentInstaller } from './plans';

export const quotePowerShellString = (text: string): string => `'${text.replaceAll("'", "''")}'`;

const print = (line: string) => `Write-Host ${quotePowerShellString(line)}`;
const printParagraph = (...lines: string[]) => ['', ...lines].map(print);
const ifFailed = (...statements: string[]) =>
  `if ($LASTEXITCODE -ne 0) { ${statements.join('; ')} }`;

/** Where each installer puts its command, and the command's possible names. */
const locations: Record<AiProviderId, { folder: string; files: string[]; onPath: string[] }> = {
  claude: {
    folder: String.raw`Join-Path $env:USERPROFILE '.local\bin'`,
    files: ['claude.exe', 'claude'],
    onPath: ['claude'],
  },
  codex: {
    folder: String.raw`if ($env:CODEX_INSTALL_DIR) { $env:CODEX_INSTALL_DIR } else { Join-Path $env:LOCALAPPDATA 'Programs\OpenAI\Codex\bin' }`,
    files: ['codex.exe'],
    onPath: [],
  },
  gemini: {
    folder: String.raw`Join-Path $env:LOCALAPPDATA 'agy\bin'`,
    files: ['agy.exe', 'agy', 'antigravity.exe', 'antigravity'],
    onPath: ['agy', 'antigravity'],
  },
};

function stop(agent: AiProviderId, reason: string): string {
  const advice = `Close and reopen PowerShell, then run ${installPlans[agent].executable}.`;
  return `throw ${quotePowerShellString(`${reason} ${advice}`)}`;
}

/** Sets `$tool` to the installed command, or stops. */
function findTool(agent: AiProviderId): string[] {
  const { folder, files, onPath } = locations[agent];
  const whenMissing =
    agent === 'codex' ? "$tool = 'codex'" : stop(agent, messages.notFound(installPlans[agent]));
  return [
    `$folder = ${folder}`,
    "if (Test-Path -LiteralPath $folder) { $env:Path = $folder + ';' + $env:Path }",
    `$tool = @(${files.map(quotePowerShellString).join(', ')}) | ForEach-Object { Join-Path $folder $_ } | Where-Object { Test-Path -LiteralPath $_ } | Select-Object -First 1`,
    ...onPath.map(
      (name) =>
        `if (-not $tool) { $tool = (Get-Command ${name} -ErrorAction SilentlyContinue).Source }`,
    ),
    `if (-not $tool) { ${whenMissing} }`,
  ];
}

/** Codex's script asks the runtime for the architecture, which Windows PowerShell may not know. */
const installCodex = [
  "$env:CODEX_NON_INTERACTIVE = '1'",
  `$installer = irm ${installPlans.codex.scriptUrl}.ps1`,
  "$cpu = if (($env:PROCESSOR_ARCHITECTURE + $env:PROCESSOR_ARCHITEW6432) -match 'ARM64') { 'Arm64' } else { 'X64' }",
  `$installer = $installer.Replace('$architecture = [System.Runtime.InteropServices.RuntimeInformation]::OSArchitecture', ('$architecture = "' + $cpu + '"'))`,
  'iex $installer',
];

const importGeminiSettings = [
  ...printParagraph(messages.importing),
  '& $tool plugin import gemini',
  ifFailed(print(messages.nothingImported)),
];

const signInToCodex = [
  '& $tool --login',
  ifFailed('& $tool login'),
  ifFailed(print(messages.codexPrompt), '& $tool'),
];

export function buildWindowsInstaller(agent: AiProviderId): AgentInstaller {
  const plan = installPlans[agent];
  const isCodex = agent === 'codex';
  const install = `irm ${plan.scriptUrl}.ps1 | iex`;
  const statements = [
    "$ErrorActionPreference = 'Stop'",
    ...printParagraph(...plan.announcement),
    ...(isCodex ? installCodex : [install]),
    ...findTool(agent),
    ...printParagraph(messages.checking(plan)),
    '& $tool --version',
    ifFailed(stop(agent, messages.checkFailed(plan))),
    ...(agent === 'gemini' ? importGeminiSettings : []),
    ...printParagraph(...plan.signInPrompt),
    ...(isCodex ? signInToCodex : ['& $tool', ifFailed(print(messages.signInIncomplete(plan)))]),
    ...printParagraph(messages.done),
  ];
  const summary = isCodex
    ? '<Codex installer compatibility wrapper>; codex --login'
    : `${install}; ${plan.executable}`;
  return {
    command: statements.join('; '),
    displayCommand: `powershell -ExecutionPolicy ByPass -c "${summary}"`,
    shell: 'powershell',
  };
}
