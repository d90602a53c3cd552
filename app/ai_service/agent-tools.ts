/** Finds the installed agent tools, and builds the arguments for Gemini's tool. */
import path from 'node:path';
import {
  getLocalAppDataFolder,
  getProgramFilesFolder,
  getWindowsAntigravityFolders,
  pathsOf,
  resolveExistingCommand,
  thisMachine,
  type Machine,
} from '../platform/search-path';

/**
 * Serves both as file names to try in each install folder and as bare names to look up last. The
 * order matters: `agy` wins where both exist.
 */
const antigravityNames = ['agy', 'antigravity'];

/**
 * Lists candidates without checking that they exist; findFirst does that. Paths are joined by the
 * rules of the given machine, not of the host, so that tests can pose as another platform.
 */
function getCodexInstalls(machine: Machine): string[] {
  const { platform, env, homeFolder } = machine;
  const paths = pathsOf(machine);
  const installFolder = env['CODEX_INSTALL_DIR'];
  const defaultFolder =
    platform === 'win32'
      ? paths.join(getLocalAppDataFolder(machine), 'Programs', 'OpenAI', 'Codex', 'bin')
      : paths.join(homeFolder, '.local', 'bin');
  // The configured folder precedes the default but doesn't replace it, so a setting that points to
  // a missing install still falls through to the default.
  return [...(installFolder ? [installFolder] : []), defaultFolder].map((folder) =>
    paths.join(folder, 'codex'),
  );
}

function getAntigravityInstalls(machine: Machine): string[] {
  const { platform, env, homeFolder } = machine;
  const paths = pathsOf(machine);
  // With `||`, an empty variable counts as unset. Only the first one set is used: if
  // AGY_INSTALL_DIR is set, the other two are ignored even if its folder has no tool.
  const installFolder =
    env['AGY_INSTALL_DIR'] || env['ANTIGRAVITY_INSTALL_DIR'] || env['QELT_ANTIGRAVITY_INSTALL_DIR'];
  const defaultFolders =
    platform === 'win32'
      ? [
          ...getWindowsAntigravityFolders(machine),
          paths.join(getProgramFilesFolder(machine), 'Google', 'antigravity-cli'),
        ]
      : [
          paths.join(homeFolder, '.local', 'bin'),
          paths.join(homeFolder, '.antigravity', 'antigravity', 'bin'),
        ];
  // Both names are tried in one folder before the next folder, so `antigravity` in the configured
  // folder beats `agy` in a default one.
  const commands = [...(installFolder ? [installFolder] : []), ...defaultFolders].flatMap(
    (folder) => antigravityNames.map((name) => paths.join(folder, name)),
  );
  return platform === 'darwin'
    ? [...commands, '/Applications/Antigravity.app/Contents/Resources/app/bin/antigravity']
    : commands;
}

/**
 * The order of the candidates is their priority. Unset and empty ones are skipped, and the Set
 * drops repeats but keeps the first position, such as when the caller's variable is also one of
 * Claude's own.
 */
function findFirst(
  candidates: readonly (string | undefined)[],
  machine: Machine,
): string | undefined {
  for (const candidate of new Set(candidates)) {
    const found = candidate && resolveExistingCommand(candidate, machine);
    if (found) return found;
  }
  return undefined;
}

/** The legacy `gemini` CLI takes other arguments. */
function isLegacyGeminiCli(command: string): boolean {
  // The win32 variant splits at both slashes and backslashes, so either kind of path works on any
  // host. Quotes are removed first: "/usr/bin/gemini" in quotes gives `gemini`, which matches.
  const file = path.win32.basename(command.trim().replace(/^["']|["']$/g, ''));
  return /^gemini(\.(exe|cmd|bat))?$/i.test(file);
}

/** Returns the command that runs Gemini models: a full path, or `agy` if none is installed. */
export function resolveGeminiCliCommand(machine: Machine = thisMachine): string {
  const { env } = machine;
  // Used only if it names another tool. A legacy value is dropped, and the search goes on with the
  // install folders and then the bare names.
  const geminiCommand = env['QELT_GEMINI_CLI'];
  const candidates = [
    env['QELT_ANTIGRAVITY_CLI'],
    env['QELT_AGY_CLI'],
    geminiCommand && !isLegacyGeminiCli(geminiCommand) ? geminiCommand : undefined,
    ...getAntigravityInstalls(machine),
    ...antigravityNames,
  ];
  return findFirst(candidates, machine) ?? 'agy';
}

/**
 * Returns the command of a tool: a full path, or the bare name if it isn't installed. `variable`
 * names the environment variable with the preferred command.
 */
export function resolveCliCommand(
  tool: string,
  variable?: string,
  machine: Machine = thisMachine,
): string {
  // Returns before `variable` is read, so a variable passed for Gemini has no effect.
  if (tool === 'gemini') return resolveGeminiCliCommand(machine);
  const { env } = machine;
  const candidates = [variable && env[variable]];
  if (tool === 'claude') candidates.push(env['QELT_CLAUDE_CODE_CLI'], env['QELT_CLAUDE_CLI']);
  if (tool === 'codex') candidates.push(...getCodexInstalls(machine));
  if (antigravityNames.includes(tool)) candidates.push(...getAntigravityInstalls(machine));
  // The bare name comes last as a candidate and is also the result if nothing is found. A returned
  // command therefore doesn't prove that the tool is installed.
  return findFirst([...candidates, tool], machine) ?? tool;
}

/**
 * Maps a model id to the tool's model name, such as `gemini-3.1-pro` to "Gemini 3.1 Pro (High)".
 */
export function normalizeGeminiCliModel(model: string): string {
  const text = model.trim();
  const id = text.toLowerCase();
  // Looks for parts of the id, so case and separators don't matter: "gemini_3.5_flash medium"
  // becomes "Gemini 3.5 Flash (Medium)".
  if (id.includes('3.1') && id.includes('pro')) {
    // Pro has no medium level here: anything without "low" becomes High.
    return `Gemini 3.1 Pro (${id.includes('low') ? 'Low' : 'High'})`;
  }
  if (id.includes('3.5') && id.includes('flash')) {
    const effort = id.includes('low') ? 'Low' : id.includes('medium') ? 'Medium' : 'High';
    return `Gemini 3.5 Flash (${effort})`;
  }
  // Other models keep their case and lose only outer spaces. An empty one stays empty, which makes
  // buildGeminiCliPromptArgs omit `--model`.
  return text;
}

export interface GeminiPromptOptions {
  prompt: string;
  model?: string;
  timeoutMs?: number;
  logFile?: string;
  /** Folders that the tool may read. */
  workspaceDirs?: readonly string[];
  /** Skips the tool's permission prompts, since nobody could answer them. */
  dangerouslySkipPermissions?: boolean;
  sandbox?: boolean;
}

/**
 * Leaves out the flag of any option that is unset, blank or unusable. Milliseconds are rounded up
 * to whole seconds, so a short positive timeout such as 200 gives 1s and never 0s. The prompt must
 * stay last, directly after its flag.
 */
export function buildGeminiCliPromptArgs(options: GeminiPromptOptions): string[] {
  const { prompt, model = '', timeoutMs = 0, logFile, workspaceDirs = [] } = options;
  const { dangerouslySkipPermissions = true, sandbox = false } = options;
  const modelName = normalizeGeminiCliModel(model);
  return [
    ...(logFile ? ['--log-file', logFile] : []),
    ...workspaceDirs.filter((folder) => folder.trim()).flatMap((folder) => ['--add-dir', folder]),
    ...(modelName ? ['--model', modelName] : []),
    ...(timeoutMs > 0 && Number.isFinite(timeoutMs)
      ? ['--print-timeout', `${Math.ceil(timeoutMs / 1000)}s`]
      : []),
    ...(dangerouslySkipPermissions ? ['--dangerously-skip-permissions'] : []),
    ...(sandbox ? ['--sandbox'] : []),
    '--prompt',
    prompt,
  ];
}
