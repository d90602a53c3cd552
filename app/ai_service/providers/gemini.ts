/*
 * Runs one prompt through the Gemini command and returns what it printed. `prepareGeminiRun`
 * supplies both the arguments and a reader for the transcript, and both are used before the
 * temporary folder is deleted.
 */
import { resolveGeminiCliCommand } from '../agent-tools';
import { prepareGeminiRun } from '../gemini-run';
import { extractStderrTail } from '../output-tail';
import { withTemporaryFolder } from '../temporary-folder';
import type { AiPromptRequest } from '../types';
import { explainFailure, getTimeoutMs, runTool, type ToolAnswer, type ToolRun } from './run-tool';

/** Runs Gemini models through the Antigravity CLI, which prints the answer. */
export function runGemini(request: AiPromptRequest): Promise<ToolAnswer> {
  const { prompt, model } = request;
  return withTemporaryFolder('nimbrel-gemini-', async (folder) => {
    const command = resolveGeminiCliCommand();
    // One limit serves the arguments and `runTool`: without a valid timeout, both get 45,000 ms.
    const timeoutMs = getTimeoutMs(request, 45_000);
    const options = { command, prompt, model, timeoutMs };
    const { args, readTranscript } = await prepareGeminiRun(folder, options);
    const run: ToolRun = { provider: 'gemini', command, args, timeoutMs, request };
    const output = await runTool(run);
    if (output.exitCode === 0 && !output.timedOut) {
      // `||` instead of `??`, because blank output trims to an empty string and must fall back to
      // the transcript too.
      const text = output.stdout.trim() || (await readTranscript());
      if (text) return { text, stderrTail: extractStderrTail(output.stderr), command };
    }
    throw explainFailure(run, output);
  });
}
