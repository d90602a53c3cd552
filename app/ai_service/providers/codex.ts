/*
 * Turns one prompt request into a `codex exec` run and returns the text that the tool leaves in a
 * file. Everything happens in the callback of `withTemporaryFolder`, since the folder with the
 * schema and the answer is deleted once the callback settles. `runTool` doesn't reject for
 * timeouts or exit codes, so the checks after it choose between an answer and the error that
 * `explainFailure` builds.
 */
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { resolveCliCommand } from '../agent-tools';
import { readTextFile } from '../../platform/files';
import { extractStderrTail } from '../output-tail';
import { withTemporaryFolder } from '../temporary-folder';
import type { AiPromptRequest } from '../types';
import { explainFailure, getTimeoutMs, runTool, type ToolAnswer, type ToolRun } from './run-tool';

/** Codex writes its answer to a file. Its output is only progress. */
export function runCodex(request: AiPromptRequest): Promise<ToolAnswer> {
  const { prompt, model, reasoningEffort, outputSchema, search, allowTimedOutOutput } = request;
  return withTemporaryFolder('nimbrel-codex-', async (folder) => {
    const answerFile = path.join(folder, 'response.txt');
    const schemaFile = path.join(folder, 'schema.json');
    // Must exist before the tool starts, as the arguments carry only its path.
    if (outputSchema) await writeFile(schemaFile, JSON.stringify(outputSchema, null, 2));
    const run: ToolRun = {
      provider: 'codex',
      command: resolveCliCommand('codex', 'QELT_CODEX_CLI'),
      args: [
        ...(search ? ['--search'] : []),
        'exec',
        '--skip-git-repo-check',
        // Otherwise the session history would store the account's figures.
        '--ephemeral',
        ...(model ? ['-m', model] : []),
        ...(reasoningEffort ? ['-c', `model_reasoning_effort="${reasoningEffort}"`] : []),
        '-o',
        answerFile,
        ...(outputSchema ? ['--output-schema', schemaFile] : []),
        '-',
      ],
      input: prompt,
      timeoutMs: getTimeoutMs(request, 90_000),
      request,
    };
    const output = await runTool(run);
    const text = (await readTextFile(answerFile))?.trim();
    // After a timeout, the caller's flag alone decides and the exit code is ignored. Without text,
    // even a finished run with exit code 0 ends in the error below.
    const isFinished = output.timedOut ? allowTimedOutOutput : output.exitCode === 0;
    if (isFinished && text) {
      return { text, stderrTail: extractStderrTail(output.stderr), command: run.command };
    }
    throw explainFailure(run, output);
  });
}
