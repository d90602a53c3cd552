/*
 * Runs a Gemini turn as a process in which the prompt travels in the prepared arguments, not on
 * stdin. `prepareGeminiRun` supplies both these arguments and the reader of the transcript, so it
 * must finish before the run can be described. `runTurnProcess` then streams the assistant's
 * messages, and turns to the transcript for the answer.
 */
import { resolveGeminiCliCommand, prepareGeminiRun, withTemporaryFolder } from '../../ai_service';
import { createLogger } from '../../platform/logger';
import { APP_FILES_ROOT } from '../../python-runtime';
import { readText } from '../../shared/value-readers';
import { readCopilotSettings } from './config';
import { runTurnProcess, type TurnProcess } from './turn-process';
import type { CopilotTurnOptions, CopilotTurnResult } from './types';

const logger = createLogger('WatchlistCopilot');

/** Runs with the model that the user has selected in the tool itself. */
export function runGeminiTurn(options: CopilotTurnOptions): Promise<CopilotTurnResult> {
  const { prompt, responseSchema, workspaceDirs } = options;
  return withTemporaryFolder('nimbrel-gemini-', async (folder) => {
    const command = resolveGeminiCliCommand();
    const { timeoutMs } = readCopilotSettings();
    const prepared = await prepareGeminiRun(folder, { command, prompt, timeoutMs, workspaceDirs });
    logger.info('Using Gemini', JSON.stringify({ command, promptLength: prompt.length }));
    const run: TurnProcess = {
      provider: 'gemini',
      command,
      args: prepared.args,
      // An analysis needs only its prompt, while a chat may read the app's files.
      folder: responseSchema ? folder : APP_FILES_ROOT,
      model: '',
      // Messages of other roles are skipped. Returning undefined leaves the complete answer to
      // `readAnswerFile`.
      readEvent: ({ type, role, content }, streamer) => {
        if (type === 'message' && role === 'assistant') streamer.text(readText(content));
        return undefined;
      },
      readAnswerFile: prepared.readTranscript,
    };
    // The transcript is read within this call, while the folder is still needed.
    return runTurnProcess(run, options);
  });
}
