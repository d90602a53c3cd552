/** What is said with `codex app-server` in one turn: a JSON object a line, each way. */
import { APP_FILES_ROOT } from '../../python-runtime';
import { readReasoningEffort } from '../../shared/agent-texts';
import { parseJsonRecord } from '../../shared/json';
import { isRecord, readText } from '../../shared/value-readers';
import { readMessage } from './agent-failure';
import type { AnswerStreamer } from './answer-streamer';
import { readCopilotSettings } from './config';
import { CopilotError } from './copilot-error';
import { readProgressText } from './progress-text';
import type { CopilotTurnOptions } from './types';

const MAX_PROGRESS = 900;

/** Notifications that nobody here reads. */
const unread = [
  'command/exec/outputDelta',
  'item/commandExecution/outputDelta',
  'item/fileChange/outputDelta',
  'item/reasoning/textDelta',
];

export interface CodexConversation {
  begin(): void;
  /** Takes a line. True when the turn is complete; throws when it, or a request, has failed. */
  read(line: string): boolean;
  /** All that it has answered so far. */
  readonly answer: string;
}

/** Asks one question, in a thread that nobody continues. */
export function createCodexConversation(
  { prompt, selection, onProgress }: CopilotTurnOptions,
  streamer: AnswerStreamer,
  send: (message: Record<string, unknown>) => void,
): CodexConversation {
  const { codexSandbox } = readCopilotSettings();
  const common = {
    cwd: APP_FILES_ROOT,
    model: selection.model.trim() || null,
    // Nobody could allow each command.
    approvalPolicy: 'never',
  };
  let answer = '';
  let progress = '';

  function startThread(): void {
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
    };
    send({ id: '3', method: 'turn/start', params });
  }

  function readReply(id: string, result: Record<string, unknown>): void {
    if (id === '1') startThread();
    const { thread } = result;
    if (id === '2' && isRecord(thread)) startTurn(readText(thread['id']));
  }

  /** True for the last one. */
  function readNotification(method: string, params: Record<string, unknown>): boolean {
    const { delta, item, turn } = params;
    if (method === 'item/plan/delta' || method === 'item/reasoning/summaryTextDelta') {
      const text = readProgressText(params);
      if (text) {
        progress = (progress + text).slice(-MAX_PROGRESS);
        const content = progress.replace(/\s+/g, ' ').trim();
        onProgress?.({ type: 'status', content, source: 'provider_progress' });
      }
    } else if (method === 'item/agentMessage/delta') {
      answer += readText(delta);
      streamer.text(readText(delta));
    } else if (method === 'item/completed') {
      const text = isRecord(item) && item['type'] === 'agentMessage' ? readText(item['text']) : '';
      // The last message is the answer; those before it tell what the agent is about to do.
      if (text.trim()) answer = text;
    } else if (method === 'turn/completed') {
      const reason = isRecord(turn) && readMessage(turn['error']);
      if (reason) throw new CopilotError(reason);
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
          capabilities: { experimentalApi: true, optOutNotificationMethods: unread },
        },
      }),
    read(line) {
      const { id, method, params, result, error } = parseJsonRecord(line) ?? {};
      const requestId = readText(id);
      if (requestId && error) {
        const message = `Codex app-server request ${requestId} failed.`;
        throw new CopilotError(readMessage(error) || message);
      }
      if (isRecord(result)) readReply(requestId, result);
      return readNotification(readText(method), isRecord(params) ? params : {});
    },
  };
}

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
