import { resolveExistingCommand } from '../../app/platform/search-path';

function findMissing(...commands: string[]): string[] {
  return commands.filter((command) => !resolveExistingCommand(command));
}

/** Programs required by `startDisplay` that aren't installed. */
export const missingForDisplay = process.platform === 'linux' ? findMissing('Xvfb', 'openbox') : [];

/** Programs required by `startKeychain` that aren't installed. */
export const missingForKeychain = findMissing('dbus-run-session', 'gnome-keyring-daemon');
