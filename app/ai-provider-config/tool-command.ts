/*
 * Runs one of the command-line tools to completion and turns its outcome into text or an error.
 * The executable is looked up on each call, so a changed setting or a new install counts from the
 * next one.
 */
import { resolveCliCommand } from '../ai_service';
import { runToCompletion } from '../platform/run-to-completion';
import { APP_FILES_ROOT, buildChildProcessEnv } from '../python-runtime';

export const commands = {
  codex: () => resolveCliCommand('codex', 'QELT_CODEX_CLI'),
  claude: () => resolveCliCommand('claude', 'QELT_CLAUDE_CODE_CLI'),
  npm: () => resolveCliCommand('npm'),
};

/**
 * Returns a command's standard output. Rejects with its error output on a nonzero exit or a
 * timeout.
 */
export async function readCommand(
  tool: keyof typeof commands,
  args: readonly string[],
  timeoutMs: number,
): Promise<string> {
  const command = commands[tool]();
  const { exitCode, timedOut, stdout, stderr } = await runToCompletion(command, args, {
    cwd: APP_FILES_ROOT,
    env: buildChildProcessEnv(),
    timeoutMs,
  });
  // Tested before the exit code, so a run past its limit rejects whatever code it ended with.
  if (timedOut) throw new Error(`${[command, ...args].join(' ')} timed out after ${timeoutMs}ms`);
  if (exitCode === 0) return stdout;
  throw new Error(stderr.trim() || stdout.trim() || `${command} exited with code ${exitCode}`);
}
