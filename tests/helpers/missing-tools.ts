import { resolveExistingCommand } from '../../app/platform/search-path';

function findMissing(...commands: string[]): string[] {
  return commands.filter((command) => !resolveExistingCommand(command));
}

/** The programs that `startDisplay` needs and this system lacks. */
export const missingForDisplay = process.platform === 'linux' ? findMissing('Xvfb', 'openbox') : [];

/** The same for `startKeychain`. */
export const missingForKeychain = findMissing('dbus-run-session', 'gnome-keyring-daemon');
