import { SETTING_KEYS } from '../app/app-settings/schema';
import { fillUnsetVariables, findProjectEnvFile, readEnvFile } from '../app/platform/env-file';

/**
 * Adds the project's `.env` to the environment of this process and the app. User settings aren't
 * included: the app reads those itself, and they take precedence.
 */
export function applyProjectVariables(): void {
  const variables = Object.entries(readEnvFile(findProjectEnvFile()));
  const others = variables.filter(([name]) => !SETTING_KEYS.has(name));
  fillUnsetVariables(process.env, Object.fromEntries(others));
}
