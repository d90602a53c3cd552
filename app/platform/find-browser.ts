/*
 * Builds an ordered list of paths where a browser may be and returns the first that exists.
 * Platform, environment and file check all come from the `machine` argument.
 */
import {
  getLocalAppDataFolder,
  getProgramFilesFolder,
  getProgramFilesX86Folder,
  pathsOf,
  thisMachine,
  type Machine,
} from './search-path.ts';

/**
 * Order is preference, ahead of the search path's: with `/bin:/opt`, `/opt/google-chrome` is tried
 * before `/bin/chromium`.
 */
const commandNames = [
  'google-chrome',
  'google-chrome-stable',
  'chromium',
  'chromium-browser',
  'microsoft-edge',
  'microsoft-edge-stable',
];

const macApplications = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
];

const windowsPrograms = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
];

function listCandidates(machine: Machine): string[] {
  const { platform, env } = machine;
  const paths = pathsOf(machine);
  if (platform === 'win32') {
    const folders = [
      getProgramFilesFolder(machine),
      getProgramFilesX86Folder(machine),
      getLocalAppDataFolder(machine),
    ];
    // Here the folder comes first: Edge in the first folder wins over Chrome in the second.
    return folders.flatMap((folder) =>
      windowsPrograms.map((program) => paths.join(folder, program)),
    );
  }
  // An empty entry, as in `/bin::/opt`, would become a bare name, looked up in the working
  // directory.
  const searchPath = (env['PATH'] ?? '').split(':').filter(Boolean);
  const commands = commandNames.flatMap((name) =>
    searchPath.map((folder) => paths.join(folder, name)),
  );
  return platform === 'darwin' ? [...macApplications, ...commands] : commands;
}

/** The installed Chromium, Chrome or Edge to use, or null. `NIMBREL_BROWSER` names another one. */
export function findBrowser(machine: Machine = thisMachine): string | null {
  const chosen = machine.env['NIMBREL_BROWSER'];
  // A chosen path that doesn't exist gives null, without falling back to the list. An empty
  // variable counts as unset.
  const candidates = chosen ? [chosen] : listCandidates(machine);
  return candidates.find(machine.exists) ?? null;
}
