/*
 * Runs one Codex turn as a command that takes the prompt on stdin and exits after a single answer.
 * The schema goes to the command through a file, and the answer comes back through another, both
 * in one temporary folder. The function only describes the run; `runTurnProcess` starts it, passes
 * the parsed output to `readEvent` for progress, and reads the answer file after the exit.
 */
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { resolveCliCommand, withTemporaryFolder } from '../../ai_service';
import { readTextFile } from '../../platform/files';
import { createLogger } from '../../platform/logger';
import { readReasoningEffort, requireAllProperties } from '../../shared/agent-texts';
import { isRecord, readText } from '../../shared/value-readers';
import { readCopilotSettings } from './config';
import { runTurnProcess, type TurnProcess } from './turn-process';
import type { CopilotTurnOptions, CopilotTurnResult } from './types';

const logger = createLogger('WatchlistCopilot');

/** Runs a structured turn as a single command. It reports less progress than the app-server. */
export function runWatchlistCopilotCodexExec(
  options: CopilotTurnOptions,
): Promise<CopilotTurnResult> {
  const { prompt, selection, responseSchema } = options;
  return withTemporaryFolder('watchlist-copilot-', async (folder) => {
    const answerFile = path.join(folder, 'response.json');
    const schemaFile = path.join(folder, 'schema.json');
    // Must be on disk before the process starts, since `--output-schema` passes only the path.
    await writeFile(schemaFile, JSON.stringify(requireAllProperties(responseSchema), null, 2));
    const command = resolveCliCommand('codex', 'QELT_CODEX_CLI');
    // If the model or the effort is empty, its flag is left out altogether.
    const model = selection.model.trim();
    const effort = readReasoningEffort(selection.reasoningEffort);
    const { codexSandbox } = readCopilotSettings();
    const facts = { command, model, effort, promptLength: prompt.length };
    logger.info('Using Codex', JSON.stringify(facts));
    const run: TurnProcess = {
      provider: 'codex',
      command,
      args: [
        '--search',
        'exec',
        '--json',
        '--ephemeral',
        ...(model ? ['-m', model] : []),
        ...(effort ? ['-c', `model_reasoning_effort="${effort}"`] : []),
        ...(codexSandbox === 'danger-full-access'
          ? ['--dangerously-bypass-approvals-and-sandbox']
          : ['--sandbox', codexSandbox]),
        '-o',
        answerFile,
        '--output-schema',
        schemaFile,
        '--skip-git-repo-check',
        '-',
      ],
      input: prompt,
      model,
      // Returns undefined in both branches, so events give progress but never the answer.
      readEvent: ({ type, item, text, content, message }, streamer) => {
        if (type === 'error') {
          // Other errors aren't streamed. "Reconnecting... 3/5" is shown as "Codex:
          // Reconnecting... 3/5".
          if (/^Reconnecting/.test(readText(message)))
            streamer.retry(`Codex: ${readText(message)}`);
          return undefined;
        }
        streamer.markProgress();
        // The item's text comes first. An empty text falls through to the next field.
        const itemText = isRecord(item) ? item['text'] : undefined;
        streamer.text(readText(itemText || text || content || message));
        return undefined;
      },
      readAnswerFile: () => readTextFile(answerFile),
    };
    return runTurnProcess(run, options);
  });
}
