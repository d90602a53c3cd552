/**
 * The protocol of one turn with `codex app-server`: one JSON object per line in both directions.
 */
import { readErrorMessage } from '../../ai_service';
import { APP_FILES_ROOT } from '../../python-runtime';
import { readReasoningEffort } from '../../shared/agent-texts';
import { parseJsonRecord } from '../../shared/json';
import { isRecord, readRecord, readText } from '../../shared/value-readers';
import { explainCodexError, explainCodexRetry } from './agent-failure';
import type { AnswerStreamer } from './answer-streamer';
import { readCopilotSettings } from './config';
import { readProgressText, toSentences } from './progress-text';
import type { CopilotTurnOptions } from './types';

/**
 * Limits the reasoning text kept for the status line. The oldest characters are dropped first.
 */
const MAX_PROGRESS_CHARS = 900;

/** Notifications that aren't used here. */
const ignoredNotifications = [
  'command/exec/outputDelta',
  'item/commandExecution/outputDelta',
  'item/fileChange/outputDelta',
  'item/reasoning/textDelta',
];

export interface CodexConversation {
  /**
   * Sends the first request. The others follow from the replies in `read`, so call this once the
   * server runs.
   */
  begin(): void;
  /**
   * Processes a line. Returns true once the turn is complete. Throws if the turn or a request
   * failed.
   */
  read(line: string): boolean;
  /** The answer so far. */
  readonly answer: string;
}

/** Sends one prompt in a thread of its own. */
export function createCodexConversation(
  { prompt, selection, onProgress }: CopilotTurnOptions,
  streamer: AnswerStreamer,
  send: (message: Record<string, unknown>) => void,
): CodexConversation {
  // Read once, so that the thread and its turn use the same sandbox.
  const { codexSandbox } = readCopilotSettings();
  const common = {
    cwd: APP_FILES_ROOT,
    model: selection.model.trim() || null,
    // Skips approval prompts, since nobody could answer them.
    approvalPolicy: 'never',
  };
  // Holds the text of the current message, not the whole stream: deltas extend it, and each
  // completed message replaces it.
  let answer = '';
  let progress = '';
  // Identifies the summary part that `progress` belongs to.
  let progressPart = '';
  let messageId: unknown;

  function startThread(): void {
    // A notification without an id, so no reply is expected. It completes the handshake and has to
    // precede the first thread request.
    send({ method: 'initialized' });
    const config = { web_search: 'live' };
    const params = { ...common, sandbox: codexSandbox, ephemeral: true, config };
    send({ id: '2', method: 'thread/start', params });
  }

  function startTurn(threadId: string): void {
    const params = {
      ...common,
      threadId,
      input: [{ type: 'text', text: prompt }],
      sandboxPolicy: describeSandbox(codexSandbox),
      effort: readReasoningEffort(selection.reasoningEffort) || null,
      // Without it, Codex sends no reasoning summaries, which are shown as progress.
      summary: 'auto',
    };
    send({ id: '3', method: 'turn/start', params });
  }

  // Each reply triggers the next request: `initialize` has id 1, `thread/start` id 2 and
  // `turn/start` id 3. The last one needs no action, because the turn reports its outcome through
  // notifications.
  function readReply(id: string, result: Record<string, unknown>): void {
    if (id === '1') startThread();
    const { thread } = result;
    if (id === '2' && isRecord(thread)) startTurn(readText(thread['id']));
  }

  /** Returns true once the turn is complete. */
  function readNotification(method: string, params: Record<string, unknown>): boolean {
    const { delta, itemId, summaryIndex, item, turn, error, willRetry } = params;
    if (method === 'item/plan/delta' || method === 'item/reasoning/summaryTextDelta') {
      const text = readProgressText(params);
      if (text) {
        const part = `${readText(itemId)} ${readText(summaryIndex)}`;
        // Chunks of the same part are joined, and a new part starts afresh. With `r1 0` showing
        // "Reading", a chunk " on" for `r1 0` gives "Reading on", whereas "Next" for `r1 1` gives
        // just "Next".
        progress = (part === progressPart ? progress + text : text).slice(-MAX_PROGRESS_CHARS);
        progressPart = part;
        const content = toSentences(progress);
        onProgress?.({ type: 'status', content, source: 'provider_progress' });
      }
    } else if (method === 'item/agentMessage/delta') {
      // A delta with another item id belongs to a new message. After "A", a delta "B" makes the
      // answer "A\n\nB" until `item/completed` replaces it with "B". The streamer keeps both
      // paragraphs, so the user still sees the announcement.
      if (answer && itemId !== messageId) {
        answer += '\n\n';
        streamer.endParagraph();
      }
      messageId = itemId;
      answer += readText(delta);
      streamer.text(readText(delta));
    } else if (method === 'item/started') {
      // Work on a new item proves that the connection is back, so the text shown so far is kept
      // and a reported failure is cleared.
      streamer.markProgress();
    } else if (method === 'item/completed') {
      streamer.markProgress();
      const text = isRecord(item) && item['type'] === 'agentMessage' ? readText(item['text']) : '';
      // The last message is the answer. Earlier ones only announce what the agent does next.
      if (text.trim()) answer = text;
    } else if (method === 'error' && willRetry === true) {
      // A known cause already names the tool, so the prefix is added to the attempt only without
      // one. For example, "Reconnecting... 1/5" without details is shown as "Codex:
      // Reconnecting... 1/5". The partial text stays visible until new text replaces it.
      const cause = explainCodexRetry(error);
      const attempt = readErrorMessage(error) || 'Reconnecting...';
      streamer.discardPartial();
      streamer.retry(cause ? attempt : `Codex: ${attempt}`, cause);
    } else if (method === 'turn/completed') {
      // Checks the status as well, since a failed turn may carry no error. The fallback text then
      // serves as the reason.
      if (isRecord(turn) && (turn['error'] || turn['status'] === 'failed')) {
        throw explainCodexError(turn['error'], 'Codex failed the turn and gave no reason.');
      }
      return true;
    }
    return false;
  }

  return {
    get answer() {
      return answer;
    },
    begin: () =>
      send({
        id: '1',
        method: 'initialize',
        params: {
          clientInfo: {
            name: 'nimbrel-watchlist-copilot',
            title: 'Nimbrel Watchlist Copilot',
            version: '1.0.0',
          },
          capabilities: { experimentalApi: true, optOutNotificationMethods: ignoredNotifications },
        },
      }),
    read(line) {
      // A line that isn't a JSON record yields no fields, matches nothing below and returns false.
      const { id, method, params, result, error } = parseJsonRecord(line) ?? {};
      const requestId = readText(id);
      // Only replies carry an id together with a top-level error. Errors in notifications sit in
      // `params` and are handled by method, since the server may still retry.
      if (requestId && error) {
        throw explainCodexError(error, `Codex app-server request ${requestId} failed.`);
      }
      if (isRecord(result)) readReply(requestId, result);
      // A reply has no method, so this returns false for it and the turn goes on.
      return readNotification(readText(method), readRecord(params));
    },
  };
}

/**
 * `turn/start` takes the sandbox as an object, while `thread/start` takes the setting as it is. An
 * unknown setting falls back to read-only access to files, but the network stays available.
 */
function describeSandbox(sandbox: string): Record<string, unknown> {
  if (sandbox === 'danger-full-access') return { type: 'dangerFullAccess' };
  if (sandbox !== 'workspace-write') return { type: 'readOnly', networkAccess: true };
  return {
    type: 'workspaceWrite',
    writableRoots: [APP_FILES_ROOT],
    networkAccess: true,
    excludeTmpdirEnvVar: false,
    excludeSlashTmp: false,
  };
}
