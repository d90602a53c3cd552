import { SETTING_KEYS } from '../app/app-settings/schema';
import { fillUnsetVariables, findProjectEnvFile, readEnvFile } from '../app/platform/env-file';

/**
 * Gives this process, and the app that it starts, what the project's `.env` adds. Not the settings:
 * the app reads those itself, behind what its user has saved.
 */
export function applyProjectVariables(): void {
  const variables = Object.entries(readEnvFile(findProjectEnvFile()));
  const others = variables.filter(([name]) => !SETTING_KEYS.has(name));
  fillUnsetVariables(process.env, Object.fromEntries(others));
}
