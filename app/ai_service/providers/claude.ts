import { resolveCliCommand } from '../agent-tools';
import { readEvents } from '../failure-reason';
import { extractStderrTail } from '../output-tail';
import type { AiPromptRequest } from '../types';
import { explainFailure, getTimeoutMs, runTool, type ToolAnswer, type ToolRun } from './run-tool';

/** With "verbose" in its own settings, Claude Code prints a list, whose last event is the envelope. */
function readEnvelope(stdout: string): string {
  const result = readEvents(stdout).findLast(({ type }) => type === 'result');
  return result ? JSON.stringify(result) : stdout.trim();
}

/** Claude Code prints its answer as plain text, or in a JSON envelope if there is a schema. */
export async function runClaude(request: AiPromptRequest): Promise<ToolAnswer> {
  const { prompt, model, reasoningEffort, outputSchema, tools, parseProcessError } = request;
  const run: ToolRun = {
    provider: 'claude',
    command: resolveCliCommand('claude', 'QELT_CLAUDE_CLI'),
    args: [
      '-p',
      '--input-format',
      'text',
      '--output-format',
      outputSchema ? 'json' : 'text',
      ...(model ? ['--model', model] : []),
      ...(reasoningEffort ? ['--effort', reasoningEffort] : []),
      // Skips permission prompts, since nobody could answer them.
      '--permission-mode',
      'bypassPermissions',
      ...(tools === undefined ? [] : ['--tools', tools]),
      '--no-session-persistence',
      ...(outputSchema ? ['--json-schema', JSON.stringify(outputSchema)] : []),
    ],
    input: prompt,
    timeoutMs: getTimeoutMs(request, 240_000),
    request,
  };
  const output = await runTool(run);
  const text = outputSchema ? readEnvelope(output.stdout) : output.stdout.trim();
  if (output.exitCode === 0 && !output.timedOut && text) {
    return { text, stderrTail: extractStderrTail(output.stderr), command: run.command };
  }
  throw explainFailure(run, output, (details) => parseProcessError?.(text, details));
}
