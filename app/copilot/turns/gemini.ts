import { resolveGeminiCliCommand, prepareGeminiRun, withTemporaryFolder } from '../../ai_service';
import { createLogger } from '../../platform/logger';
import { APP_FILES_ROOT } from '../../python-runtime';
import { readText } from '../../shared/value-readers';
import { readCopilotSettings } from './config';
import { runTurnProcess, type TurnProcess } from './turn-process';
import type { CopilotTurnOptions, CopilotTurnResult } from './types';

const logger = createLogger('WatchlistCopilot');

/** The tool runs with the model that the user has chosen in it. */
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
      // An analysis has all that it needs in its prompt; a chat may look into the app's files.
      folder: responseSchema ? folder : APP_FILES_ROOT,
      model: '',
      readEvent: ({ type, role, content }, streamer) => {
        if (type === 'message' && role === 'assistant') streamer.text(readText(content));
        return undefined;
      },
      readAnswerFile: prepared.readTranscript,
    };
    return runTurnProcess(run, options);
  });
}
