/**
 * Handles one chat turn: validates the request, runs the agent, streams its answer and runs its
 * tool calls.
 */
import { randomBytes } from 'node:crypto';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Response } from 'express';
import type { AiProviderCatalog } from '../../ai-provider-config';
import { createLogger } from '../../platform/logger';
import type { CopilotStreamEvent } from '../../shared/copilot-messages';
import { errorMessage, InvalidInputError } from '../../shared/errors';
import { readText } from '../../shared/value-readers';
import { streamAnswer, type AnswerStream } from '../answer-stream';
import { buildWatchlistCopilotPrompt } from '../prompt/chat-prompt';
import { sanitizeWatchlistCopilotHistory } from '../prompt/history';
import {
  readContext,
  readLanguage,
  resolveAgent,
  withGeneratedAt,
  type RequestBody,
} from '../request';
import { buildWatchlistCopilotStatusMessage } from '../status-message';
import {
  extractWatchlistCopilotInlineToolCalls,
  removeWatchlistCopilotInlineToolCalls,
} from '../tools/blocks';
import { dispatchWatchlistCopilotToolCalls } from '../tools/dispatcher';
import {
  createToolCallMarkers,
  createWatchlistCopilotToolCallBlockFilter,
  isWatchlistCopilotMissingCliError,
  runWatchlistCopilotModel,
} from '../turns';
import type { Agent } from '../types';
import type { ImportImageStore } from './import-images';

/**
 * The limits below apply to the trimmed message and to answers that are replayed in chunks.
 */
const logger = createLogger('WatchlistCopilot');

const MAX_MESSAGE_CHARS = 20_000;
/**
 * At 32 characters per 45 ms, a 1,000-character answer goes out in 32 chunks and takes about 1.4
 * seconds.
 */
const REPLAY_CHUNK_CHARS = 32;
const REPLAY_PAUSE_MS = 45;

/**
 * Stands in for the question when a screenshot arrives without text, so the prompt has a user
 * message in that case too.
 */
const SCREENSHOT_MESSAGE =
  'I uploaded a screenshot of my broker portfolio. Please extract the positions and cash from it.';
/**
 * Replaces an answer that contains only tool calls, since the page treats an empty one as an error.
 */
const seeResultText = { en: 'See the result below.', he: 'התוצאה מופיעה למטה.' };

interface ChatServices {
  aiProviders: AiProviderCatalog;
  images: ImportImageStore;
}

/**
 * Checks run in a fixed order: image, presence of a message, length. A request therefore fails on
 * an expired screenshot even if it also has usable text.
 */
function readRequest(body: RequestBody, images: ImportImageStore) {
  const imageId = readText(body['imageId']).trim();
  const importImagePath = imageId ? images.resolve(imageId) : null;
  if (imageId && !importImagePath) {
    throw new InvalidInputError('The uploaded screenshot expired. Please upload it again.');
  }
  const message = typeof body['message'] === 'string' ? body['message'].trim() : '';
  if (!message && !importImagePath) throw new InvalidInputError('message is required.');
  // The length is measured after trimming, so 20,000 characters pass and 20,001 are refused.
  if (message.length > MAX_MESSAGE_CHARS) {
    throw new InvalidInputError(`message must be <= ${MAX_MESSAGE_CHARS} characters.`);
  }
  return {
    message: message || SCREENSHOT_MESSAGE,
    importImagePath,
    context: readContext(body),
    history: sanitizeWatchlistCopilotHistory(body['history']),
    language: readLanguage(body),
    generatedAt: new Date().toISOString(),
  };
}

/** Throws an `InvalidInputError` for an invalid request. Later errors are sent as stream events. */
export function streamCopilotMessage(
  body: RequestBody,
  reply: Response,
  { aiProviders, images }: ChatServices,
): Promise<void> {
  // This function isn't async, so an invalid request throws right here, before a promise exists or
  // the reply has been touched. Callers must be ready for a synchronous throw.
  const request = readRequest(body, images);
  const { context, generatedAt, importImagePath } = request;
  const agent = resolveAgent(body, aiProviders);
  const { provider, model, reasoningEffort } = agent;
  // One key per turn, 24 hex digits. It goes both into the prompt and into `askAgent`, which
  // derive the tool-call markers from it separately: with two different keys, the agent's blocks
  // would not be recognized.
  const turnKey = randomBytes(12).toString('hex');
  // The spread comes first so that the context stamped with `generatedAt` replaces the plain one
  // from the request.
  const prompt = buildWatchlistCopilotPrompt({
    ...request,
    turnKey,
    context: withGeneratedAt(context, generatedAt),
  });
  // Logs sizes and settings rather than the user's text. `contextChars` is the length of the whole
  // prompt.
  const facts = {
    provider,
    model,
    reasoningEffort,
    chars: request.message.length,
    historyCount: request.history.length,
    toolSchema: false,
    dynamicToolBlock: true,
    contextChars: prompt.length,
  };
  logger.info('Processing stream request', JSON.stringify(facts));

  // Runs the agent to its end before any tool call is dispatched, so a failed or stopped agent run
  // changes nothing through the tools.
  async function runTurn(stream: AnswerStream) {
    const question = { agent, prompt, turnKey, importImagePath };
    const { failures, ...answer } = await askAgent(question, stream);
    // The agent may have finished just as the user pressed Stop.
    stream.signal.throwIfAborted();
    const { toolCalls } = answer;
    const results = await dispatchWatchlistCopilotToolCalls({ toolCalls, context, generatedAt });
    // Blocks that failed in `askAgent` are listed after the results of the calls that ran.
    // `toolResults` has to come last here, or the spread of `results` would drop them.
    return { ...answer, ...results, toolResults: [...results.toolResults, ...failures] };
  }

  return streamAnswer<CopilotStreamEvent>(reply, {
    agent,
    logger,
    pausesForProgress: true,
    // Sends a status first, since the agent may take a while to produce text, and resolves to the
    // closing `done` event.
    async answer(stream) {
      const content = buildWatchlistCopilotStatusMessage({ ...agent, elapsedSeconds: 1 });
      stream.send({ type: 'status', content });
      const turn = await runTurn(stream);
      // The fallback needs at least one tool result: without any, an empty answer stays empty.
      const assistantMessage =
        turn.assistantMessage || (turn.toolResults.length ? seeResultText[request.language] : '');
      // Text that was already streamed isn't sent twice. This covers an agent that delivers its
      // answer in one piece at the end, and the fallback text.
      if (!stream.hasVisibleText()) await replay(assistantMessage, stream);
      return { type: 'done', success: true, ...turn, assistantMessage, generatedAt, provider };
    },
    // A missing command-line tool gets its own code and names the provider, so it can be told
    // apart from other failures, which carry just a message.
    toErrorEvent(error) {
      if (!isWatchlistCopilotMissingCliError(error)) {
        return { type: 'error', message: errorMessage(error, 'Watchlist copilot failed.') };
      }
      const message = `${agent.providerLabel} is not installed on this computer.`;
      return { type: 'error', code: 'agent_not_installed', agent: provider, provider, message };
    },
  });
}

/** Streams the visible part of the agent's answer. Returns the tool calls separately. */
async function askAgent(
  question: { agent: Agent; prompt: string; turnKey: string; importImagePath: string | null },
  { send, signal }: AnswerStream,
) {
  const { agent, prompt, turnKey, importImagePath } = question;
  const { provider, model, reasoningEffort } = agent;
  const markers = createToolCallMarkers(turnKey);
  // Reassigned when the agent replaces its text, because a filter that is halfway through a block
  // would misjudge the new text.
  let filter = createWatchlistCopilotToolCallBlockFilter(markers);
  let streamed = '';
  // One push can yield several pieces or none, depending on what the filter holds back.
  const show = (pieces: string[]) => {
    for (const content of pieces) send({ type: 'assistant_delta', content });
  };
  const run = await runWatchlistCopilotModel(provider, {
    prompt,
    selection: { model, reasoningEffort },
    signal,
    workspaceDirs: importImagePath ? [path.dirname(importImagePath)] : [],
    // Events other than answer text pass through unchanged. Answer text goes through the filter,
    // so that tool-call blocks don't reach the page.
    onProgress(event) {
      if (event.type !== 'assistant_delta') return send(event);
      // The replacement is announced with empty content, and its text then takes the filtered path
      // below. Sending the event as it is would show a block contained in it.
      if (event.replaces) {
        filter = createWatchlistCopilotToolCallBlockFilter(markers);
        streamed = '';
        send({ ...event, content: '' });
      }
      // Keeps the raw text with its blocks, since the calls are extracted from it after the run.
      streamed += event.content;
      show(filter.push(event.content));
    },
  });
  // No more text can follow, so whatever the filter still holds is decided now.
  show(filter.flush());

  // Reads both the streamed text and the final message, as a block may be in either one.
  const { assistantMessage, ...calls } = extractWatchlistCopilotInlineToolCalls(
    markers,
    streamed,
    run.assistantMessage,
  );
  const seenText = removeWatchlistCopilotInlineToolCalls(markers, streamed);
  const lastText = removeWatchlistCopilotInlineToolCalls(markers, run.assistantMessage);
  return {
    assistantMessage: joinAnswer(seenText, assistantMessage || lastText),
    ...calls,
    model: run.model || model,
  };
}

/**
 * The tools return only what follows their last command. Keeps everything that the user has read.
 */
function joinAnswer(streamed: string, last: string): string {
  // Whitespace is ignored in the comparison: "Up 2%.\n\nHold." already contains "Up 2%. Hold.", so
  // the streamed text is returned alone. An empty `last` counts as contained too. With nothing
  // streamed, the result is just `last`.
  const squeeze = (text: string) => text.replace(/\s+/g, '');
  if (squeeze(streamed).includes(squeeze(last))) return streamed;
  return `${streamed}\n\n${last}`.trim();
}

/** Streams an answer that arrived all at once in chunks, like any other. */
async function replay(text: string, { send, signal }: AnswerStream): Promise<void> {
  // Empty text sends nothing. The wait rejects when the signal aborts, which ends the replay in
  // the middle of the answer.
  for (let start = 0; start < text.length; start += REPLAY_CHUNK_CHARS) {
    send({ type: 'assistant_delta', content: text.slice(start, start + REPLAY_CHUNK_CHARS) });
    await wait(REPLAY_PAUSE_MS, undefined, { signal });
  }
}
