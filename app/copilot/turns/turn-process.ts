/*
 * Runs an agent's command to its end and turns its output into a turn's result. While the process
 * runs, its stdout is cut into lines, and each parsed event goes to the provider's `readEvent`,
 * which streams text and may return the answer. After the exit, the answer is looked for in
 * several places in a fixed order, and a chat and a structured turn treat a failed exit
 * differently. The streamer is shared by both phases: it also keeps the shown text and the last
 * failure, which serve as fallback and as explanation.
 */
import { describeToolFailure, findReportedError } from '../../ai_service';
import { createLogger } from '../../platform/logger';
import { runToCompletion, type RunResult } from '../../platform/run-to-completion';
import { APP_FILES_ROOT } from '../../python-runtime';
import { agentDisplayNames, type AiProviderId } from '../../shared/ai-providers';
import { errorMessage } from '../../shared/errors';
import { explainExit } from './agent-failure';
import { findTextAnswer, parseEvent, parseWatchlistCopilotJson } from './agent-output';
import { createAnswerStreamer, type AnswerStreamer } from './answer-streamer';
import { buildTurnEnv, readCopilotSettings } from './config';
import {
  CopilotError,
  createWatchlistCopilotAbortError,
  createTimeoutError,
} from './copilot-error';
import { createStructuredResult, createTextResult } from './turn-result';
import type { CopilotTurnOptions, CopilotTurnResult } from './types';

const logger = createLogger('WatchlistCopilot');

export interface TurnProcess {
  provider: AiProviderId;
  command: string;
  args: readonly string[];
  /** Written to stdin. */
  input?: string;
  folder?: string;
  model: string;
  /** Streams the text of an event. Returns the complete answer if the event contains it. */
  readEvent: (event: Record<string, unknown>, streamer: AnswerStreamer) => string | undefined;
  /** Reads an answer that the agent didn't print. */
  readAnswerFile?: () => Promise<string | null>;
}

/** Runs an agent as a process that exits after one answer. */
export async function runTurnProcess(
  turn: TurnProcess,
  options: CopilotTurnOptions,
): Promise<CopilotTurnResult> {
  const { provider, model } = turn;
  const label = agentDisplayNames[provider];
  const streamer = createAnswerStreamer(options);
  // Events without an answer add an empty text, and the outer ones vanish in the trim after the
  // join.
  const answers: string[] = [];
  let lastLine = '';

  function readLine(line: string): void {
    const event = parseEvent(provider, line);
    if (event) answers.push(turn.readEvent(event, streamer) ?? '');
    else streamer.line(line);
  }

  const { exitCode, stdout, stderr } = await runWithinLimit(turn, options, streamer, (text) => {
    // A chunk may end within a line, so the rest waits for the next one: 'ab\ncd' and then 'e\n'
    // give the lines 'ab' and 'cde'.
    const lines = (lastLine + text).split('\n');
    lastLine = lines.pop() ?? '';
    for (const line of lines) readLine(line.replace(/\r$/, ''));
  });
  // The output may end without a line break. This must come before the answers are joined, or the
  // last event would be lost.
  if (lastLine) readLine(lastLine);

  const facts = { model, streamed: streamer.shownText !== '' };
  const answer = answers.join('\n').trim();
  // Only created here, not thrown, because a structured answer may still outweigh it.
  const failure = exitCode === 0 ? null : explainExit({ provider, exitCode, stdout, stderr });
  if (!options.responseSchema) {
    if (failure) throw failure;
    // Later sources are used only if the earlier ones are empty.
    const text =
      answer ||
      (await readAnswerFile(turn)) ||
      findTextAnswer(provider, stdout) ||
      // A newer version of the tool may end with an event that is unknown here.
      streamer.shownText;
    if (text) return createTextResult(text, facts);
    throw new CopilotError(
      `${label} finished but no copilot response text was found in the output.`,
    );
  }
  // The first text with a usable `assistantMessage` wins. An object without one is passed over,
  // and the search goes on.
  for (const text of [answer, await readAnswerFile(turn), stdout, stderr]) {
    const object = parseWatchlistCopilotJson(text);
    // A complete answer counts, even if the tool failed afterwards.
    if (object?.assistantMessage) return createStructuredResult(object, facts);
  }
  const { reason } = describeToolFailure(provider, findReportedError({ stdout, stderr }));
  const message = `${label} finished but no valid copilot JSON was found in the output. ${reason}`;
  // The exit's explanation takes precedence over the missing answer.
  throw failure ?? new CopilotError(message.trim());
}

async function runWithinLimit(
  { provider, command, args, input, folder = APP_FILES_ROOT }: TurnProcess,
  { signal }: CopilotTurnOptions,
  streamer: AnswerStreamer,
  onOutput: (text: string) => void,
): Promise<RunResult> {
  const { timeoutMs } = readCopilotSettings();
  const env = buildTurnEnv();
  try {
    const options = { cwd: folder, env, timeoutMs, input, signal, onOutput };
    const result = await runToCompletion(command, args, options);
    // Passes through the catch below, which rethrows it unless the caller has aborted.
    if (result.timedOut) throw createTimeoutError(timeoutMs, streamer.lastFailure);
    return result;
  } catch (error) {
    // Checked first, so that an error caused by the abort is reported as an `AbortError`.
    if (signal?.aborted) throw createWatchlistCopilotAbortError();
    // Only a system error means that the process didn't start.
    if (!(error instanceof Error && 'syscall' in error)) throw error;
    throw new CopilotError(
      `Failed to start ${agentDisplayNames[provider]} for watchlist copilot: ${error.message}. Tried: ${command}`,
      { cause: error },
    );
  }
}

/**
 * A failed read is logged and counts as no answer, so the caller can try its other sources.
 */
async function readAnswerFile({ provider, readAnswerFile }: TurnProcess): Promise<string> {
  try {
    return (await readAnswerFile?.())?.trim() ?? '';
  } catch (error) {
    logger.warn(
      `Failed to recover ${agentDisplayNames[provider]} output:`,
      errorMessage(error, 'unknown reason'),
    );
    return '';
  }
}
