/*
 * Runs one turn through a `codex app-server` process that lives only for that turn. Lines from the
 * server go to the conversation, which replies through `send` and feeds the streamer. A single
 * promise collects the outcome: a completed turn resolves it, while an abort, a timeout, a process
 * error or an exit rejects it. The answer then becomes a text result or, with a response schema, a
 * parsed object.
 */
import { readToolFailure, resolveCliCommand } from '../../ai_service';
import { startLineProcess } from '../../platform/line-process';
import { createLogger } from '../../platform/logger';
import { APP_FILES_ROOT } from '../../python-runtime';
import { toCopilotError } from './agent-failure';
import { parseWatchlistCopilotJson } from './agent-output';
import { createAnswerStreamer, type AnswerStreamer } from './answer-streamer';
import { createCodexConversation } from './codex-conversation';
import { buildTurnEnv, readCopilotSettings } from './config';
import {
  CopilotError,
  createWatchlistCopilotAbortError,
  createTimeoutError,
} from './copilot-error';
import { createStructuredResult, createTextResult } from './turn-result';
import type { CopilotTurnOptions, CopilotTurnResult } from './types';

const logger = createLogger('WatchlistCopilot');

/** Enough for the reason of a failure. */
const MAX_STDERR_CHARS = 10_000;

/** Runs one turn. Each turn starts its own server and stops it afterwards. */
export async function runWatchlistCopilotCodexAppServer(
  options: CopilotTurnOptions,
): Promise<CopilotTurnResult> {
  const streamer = createAnswerStreamer(options);
  const answer = (await runConversation(options, streamer)).trim();
  const facts = { model: options.selection.model.trim(), streamed: streamer.shownText !== '' };
  if (!answer) throw new CopilotError('Codex app-server completed without assistant text.');
  if (!options.responseSchema) return createTextResult(answer, facts);
  const object = parseWatchlistCopilotJson(answer);
  // An empty `assistantMessage` passes the parser, which only checks for a string, but is rejected
  // here like missing JSON.
  if (object?.assistantMessage) return createStructuredResult(object, facts);
  throw new CopilotError(
    'Codex completed but no valid copilot JSON was found in the streamed response.',
  );
}

/** Returns the answer of the turn. Always stops the server. */
async function runConversation(
  options: CopilotTurnOptions,
  streamer: AnswerStreamer,
): Promise<string> {
  const { prompt, selection, signal } = options;
  // An abort that happened earlier fires no further event, so the listener below would miss it.
  // Checking first also avoids starting a process for nothing.
  if (signal?.aborted) throw createWatchlistCopilotAbortError();
  const { timeoutMs, codexSandbox } = readCopilotSettings();
  const command = resolveCliCommand('codex', 'QELT_CODEX_CLI');
  const facts = { command, ...selection, sandbox: codexSandbox, promptLength: prompt.length };
  logger.info('Using Codex app-server', JSON.stringify(facts));

  let finish!: (answer: string) => void;
  let fail!: (error: Error) => void;
  // Exposes both callbacks to the handlers below. The first call settles the promise and later
  // ones have no effect, so the exit caused by `stop` can't turn a finished turn into a failure.
  const answer = new Promise<string>((resolve, reject) => {
    finish = resolve;
    fail = reject;
  });
  let isSettled = false;
  let stderr = '';
  // `server` is declared further down. That works because the conversation sends nothing until
  // `begin` or `read` is called.
  const conversation = createCodexConversation(options, streamer, (message) =>
    server.send(message),
  );
  const server = startLineProcess(command, ['app-server', '--listen', 'stdio://'], {
    cwd: APP_FILES_ROOT,
    env: buildTurnEnv(),
    onLine: (line) => {
      // Ignores lines that arrive after the outcome is known, so that they can't stream more text
      // to the user.
      if (!isSettled && conversation.read(line)) finish(conversation.answer);
    },
    // Keeps the end of the output, where the reason for a failure is most likely to be.
    onErrorOutput: (text) => (stderr = (stderr + text).slice(-MAX_STDERR_CHARS)),
    onError: (error) => fail(hasStarted ? error : toStartError(error)),
    onExit: ({ code }) => fail(toExitError(code, stderr, conversation.answer)),
  });
  // Read right after the start. It decides whether an error is reported as a failed start and
  // whether `begin` may send its first message.
  const hasStarted = server.isRunning;
  const onAbort = (): void => fail(createWatchlistCopilotAbortError());
  signal?.addEventListener('abort', onAbort);
  // Reads `lastFailure` when the time is up, so the error can name a failure that the tool was
  // still retrying.
  const limit = setTimeout(
    () => fail(createTimeoutError(timeoutMs, streamer.lastFailure)),
    timeoutMs,
  );
  try {
    if (hasStarted) conversation.begin();
    return await answer;
  } finally {
    // Set before the server is stopped, since it may still print lines while it shuts down.
    isSettled = true;
    clearTimeout(limit);
    signal?.removeEventListener('abort', onAbort);
    server.stop();
  }
}

function toStartError(error: Error): CopilotError {
  const message = `Failed to start Codex app-server for watchlist copilot: ${error.message}`;
  return new CopilotError(message, { cause: error });
}

function toExitError(code: number | null, stderr: string, answer: string): CopilotError {
  // A clean exit is still a failure here, because the turn never completed. With a partial answer,
  // it ends up in the last line as `exited with code 0`.
  if (code === 0 && !answer.trim()) {
    return new CopilotError('Codex app-server closed before returning assistant text.');
  }
  const failure = readToolFailure('codex', { stdout: '', stderr });
  // `code` is null if a signal ended the process, which also counts as a failure and uses the
  // reason from stderr if there is one.
  if (code !== 0 && failure.reason) return toCopilotError(failure);
  return new CopilotError(`Codex app-server exited with code ${code}`);
}
