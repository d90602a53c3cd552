/*
 * Runs one turn with the Claude Code command line tool. The options and settings become arguments,
 * and `runTurnProcess` gets them together with the prompt and `readEvent`. That function
 * translates the tool's JSON events into calls on the streamer and returns the final text from the
 * `result` event.
 */
import { resolveCliCommand } from '../../ai_service';
import { createLogger } from '../../platform/logger';
import { readReasoningEffort } from '../../shared/agent-texts';
import { isRecord, readList, readText } from '../../shared/value-readers';
import { explainClaudeRetry } from './agent-failure';
import { readCopilotSettings } from './config';
import { runTurnProcess, type TurnProcess } from './turn-process';
import type { CopilotTurnOptions, CopilotTurnResult } from './types';

const logger = createLogger('WatchlistCopilot');

export function runClaudeTurn(options: CopilotTurnOptions): Promise<CopilotTurnResult> {
  const { prompt, selection, responseSchema } = options;
  const model = selection.model.trim();
  const effort = readReasoningEffort(selection.reasoningEffort);
  const tools = readCopilotSettings().claudeTools;
  const command = resolveCliCommand('claude', 'QELT_CLAUDE_CODE_CLI');
  const facts = { command, model, effort, tools, promptLength: prompt.length };
  logger.info('Using Claude Code', JSON.stringify(facts));
  const args = [
    '--print',
    '--verbose',
    '--output-format',
    'stream-json',
    // Otherwise the session history would store the account's figures.
    '--no-session-persistence',
    ...(responseSchema ? [] : ['--include-partial-messages']),
    ...(model ? ['--model', model] : []),
    ...(effort ? ['--effort', effort] : []),
    // Skips permission prompts, since nobody could answer them.
    ...(tools
      ? ['--tools', tools, '--allowedTools', tools, '--permission-mode', 'bypassPermissions']
      : []),
    '-p',
  ];
  // The prompt travels as `input` and not in `args`. The log entry above likewise holds just its
  // length.
  const run: TurnProcess = { provider: 'claude', command, args, input: prompt, model, readEvent };
  return runTurnProcess(run, options);
}

const readEvent: TurnProcess['readEvent'] = (line, streamer) => {
  const { type, subtype, event, message, error, result } = line;
  if (type === 'system' && subtype === 'api_retry') {
    streamer.retry(describeAttempt(line), explainClaudeRetry(line));
  }
  if (type === 'stream_event' && isRecord(event)) {
    // Commits the text shown so far, so that a later `discardPartial` removes only what this new
    // message added.
    if (event['type'] === 'message_start') streamer.markProgress();
    if (event['type'] === 'message_stop' && line['abandoned_blocks']) streamer.discardPartial();
    if (event['type'] === 'content_block_delta') {
      streamer.text(readBlock(event['delta'], 'text_delta'));
    }
    const block = event['content_block'];
    // The suffix also covers longer block types such as `server_tool_use`. Text after a tool call
    // then starts a new paragraph instead of running on.
    if (isRecord(block) && readText(block['type']).endsWith('tool_use')) streamer.endParagraph();
  }
  // A message with an error is no progress: counting it would clear `lastFailure` although the
  // request failed.
  if (type === 'assistant' && !error) streamer.markProgress();
  // The whole message repeats text that was already streamed. Failures also arrive as messages.
  if (type === 'assistant' && isRecord(message) && !error && !streamer.shownText) {
    const blocks = readList(message['content']);
    streamer.text(blocks.map((block) => readBlock(block, 'text')).join(''));
  }
  // Other events return undefined, so only the `result` event supplies the answer.
  return type === 'result' ? readText(result) : undefined;
};

function describeAttempt({ attempt, max_retries: retries }: Record<string, unknown>): string {
  // The count needs both numbers: attempt 2 of 10 gives `Retrying... 2/10`, and otherwise just
  // `Retrying...` remains.
  const count = attempt && retries ? ` ${readText(attempt)}/${readText(retries)}` : '';
  return `Retrying...${count}`;
}

/**
 * Gives an empty string for blocks of another type, so that tool input and the like never reach
 * the user.
 */
function readBlock(block: unknown, type: string): string {
  return isRecord(block) && block['type'] === type ? readText(block['text']) : '';
}
