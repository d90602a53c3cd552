/** Where commands are looked for: the user's own `PATH`, then the usual install folders. */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';

const windows = path.win32;

/** What the lookups read from the system. Tests inject their own. */
export interface Machine {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  homeFolder: string;
  exists: (file: string) => boolean;
}

export const thisMachine: Machine = {
  platform: process.platform,
  env: process.env,
  get homeFolder() {
    return homedir();
  },
  exists: existsSync,
};

export function pathsOf(machine: Machine): path.PlatformPath {
  return machine.platform === 'win32' ? windows : path.posix;
}

/** True for a path, absolute or not; false for a bare name. */
export function isPathLike(command: string): boolean {
  return /[\\/]/.test(command);
}

/** The per-user folder in which programs keep their configuration. */
export function getUserConfigFolder(name: string, machine: Machine = thisMachine): string {
  const { platform, env, homeFolder } = machine;
  const paths = pathsOf(machine);
  if (platform === 'darwin') return paths.join(homeFolder, 'Library', 'Application Support', name);
  if (platform === 'win32') return paths.join(getRoamingFolder(machine), name);
  const folder = name.toLowerCase().replace(/\s+/g, '-');
  return paths.join(env['XDG_CONFIG_HOME'] || paths.join(homeFolder, '.config'), folder);
}

function getRoamingFolder({ env, homeFolder }: Machine): string {
  return env['APPDATA'] || windows.join(homeFolder, 'AppData', 'Roaming');
}

export function getLocalAppDataFolder({ env, homeFolder }: Machine): string {
  return env['LOCALAPPDATA'] || windows.join(homeFolder, 'AppData', 'Local');
}

export function getProgramFilesFolder({ env }: Machine): string {
  return env['ProgramFiles'] || 'C:\\Program Files';
}

export function getProgramFilesX86Folder({ env }: Machine): string {
  return env['ProgramFiles(x86)'] || 'C:\\Program Files (x86)';
}

/** The folders below which Antigravity installs its command on Windows, in order of preference. */
export function getWindowsAntigravityFolders(machine: Machine): string[] {
  const local = getLocalAppDataFolder(machine);
  return [
    windows.join(local, 'agy', 'bin'),
    windows.join(machine.homeFolder, '.antigravity', 'antigravity', 'bin'),
    windows.join(local, 'antigravity', 'bin'),
    windows.join(local, 'Programs', 'Antigravity', 'bin'),
    windows.join(local, 'Programs', 'Google', 'Antigravity', 'bin'),
  ];
}

const windowsPythonFolders = ['315', '314', '313', '312', '311', '310', '39'].map(
  (version) => `Python${version}`,
);

function getWindowsFolders(machine: Machine): string[] {
  const { env, homeFolder } = machine;
  const local = getLocalAppDataFolder(machine);
  const programFiles = getProgramFilesFolder(machine);
  const programFilesX86 = getProgramFilesX86Folder(machine);
  const programData = env['ProgramData'] || 'C:\\ProgramData';
  return [
    windows.join(local, 'Programs', 'OpenAI', 'Codex', 'bin'),
    windows.join(local, 'Microsoft', 'WindowsApps'),
    windows.join(getRoamingFolder(machine), 'npm'),
    windows.join(local, 'pnpm'),
    windows.join(homeFolder, '.local', 'bin'),
    windows.join(homeFolder, 'scoop', 'shims'),
    windows.join(programData, 'chocolatey', 'bin'),
    windows.join(programFiles, 'nodejs'),
    windows.join(programFiles, 'Git', 'cmd'),
    windows.join(programFilesX86, 'Git', 'cmd'),
  ];
}

/** Where python.org's installer puts Python, for one user or for all. */
export function getWindowsPythonFolders(machine: Machine): string[] {
  const local = getLocalAppDataFolder(machine);
  const programFiles = getProgramFilesFolder(machine);
  return windowsPythonFolders.flatMap((folder) =>
    [
      windows.join(local, 'Programs', 'Python', folder),
      windows.join(programFiles, folder),
      windows.join(programFiles, 'Python', folder),
    ].flatMap((install) => [install, windows.join(install, 'Scripts')]),
  );
}

function getPosixFolders({ env }: Machine): string[] {
  const home = env['HOME'];
  const ofTheUser = ['.local/bin', '.antigravity/antigravity/bin', '.npm-global/bin'];
  return [
    ...(home ? ofTheUser.map((folder) => path.posix.join(home, folder)) : []),
    '/opt/homebrew/bin',
    '/usr/local/bin',
    '/usr/bin',
    '/bin',
    '/usr/sbin',
    '/sbin',
  ];
}

/** The usual install folders of agent tools, Git and Python on this platform. */
export function getDesktopPathEntries(machine: Machine = thisMachine): string[] {
  return machine.platform === 'win32'
    ? [
        ...getWindowsAntigravityFolders(machine),
        ...getWindowsFolders(machine),
        ...getWindowsPythonFolders(machine),
      ]
    : getPosixFolders(machine);
}

/** Returns `PATH` followed by the install folders, so that the user's own order wins. */
export function getSearchPathEntries(machine: Machine = thisMachine): string[] {
  const ofTheUser = (machine.env['PATH'] ?? '').split(pathsOf(machine).delimiter).filter(Boolean);
  return [...new Set([...ofTheUser, ...getDesktopPathEntries(machine)])];
}

/** The `PATH` of child processes: an app launched from the desktop gets a short one. */
export function buildDesktopPath(machine: Machine = thisMachine): string {
  return getSearchPathEntries(machine).join(pathsOf(machine).delimiter);
}

/**
 * Returns the possible file names of a command. On Windows, a name without an extension comes last:
 * it is often a script for another shell, which Windows can't run.
 */
function commandNameCandidates(command: string, { platform, env }: Machine): string[] {
  if (platform !== 'win32' || windows.extname(command)) return [command];
  const endings = (env['PATHEXT'] || '.EXE;.CMD;.BAT;.COM').split(';');
  const names = endings.map((ending) => ending.trim().toLowerCase()).filter(Boolean);
  return [...names.map((ending) => command + ending), command];
}

/** The full path of a command, given as a path or as a bare name, when it exists. */
export function resolveExistingCommand(
  command: string,
  machine: Machine = thisMachine,
): string | undefined {
  const text = command.trim();
  if (!text) return undefined;
  const names = commandNameCandidates(text, machine);
  if (isPathLike(text)) return names.find(machine.exists);
  const paths = pathsOf(machine);
  return getSearchPathEntries(machine)
    .flatMap((folder) => names.map((name) => paths.join(folder, name)))
    .find(machine.exists);
}
