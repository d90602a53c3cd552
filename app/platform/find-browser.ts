import { accessSync, constants } from 'node:fs';
import path from 'node:path';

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

function isExecutable(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

function candidates(env: NodeJS.ProcessEnv, platform: NodeJS.Platform): string[] {
  if (platform === 'win32') {
    const folders = [env['PROGRAMFILES'], env['PROGRAMFILES(X86)'], env['LOCALAPPDATA']];
    return folders.flatMap((folder) =>
      folder ? windowsPrograms.map((program) => path.win32.join(folder, program)) : [],
    );
  }
  const searchPath = (env['PATH'] ?? '').split(':').filter(Boolean);
  const commands = commandNames.flatMap((name) =>
    searchPath.map((folder) => path.join(folder, name)),
  );
  return platform === 'darwin' ? [...macApplications, ...commands] : commands;
}

/** The installed Chromium, Chrome or Edge to use, or null. `NIMBREL_BROWSER` names another one. */
export function findBrowser(
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): string | null {
  const chosen = env['NIMBREL_BROWSER'];
  if (chosen) return isExecutable(chosen) ? chosen : null;
  return candidates(env, platform).find(isExecutable) ?? null;
}
