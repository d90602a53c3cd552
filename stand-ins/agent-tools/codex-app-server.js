/** The protocol of `codex app-server`: one JSON object per line, in both directions. */
import { createInterface } from 'node:readline';
import { createAnswer } from './answers/index.js';
import { findCodexFailure, listCodexRetries } from './failures.js';
import { hang, record, writeInPieces } from './run.js';
import { findSchemaFault } from './schema.js';

/**
 * A thread names its sandbox in kebab-case, while a turn uses the camelCase names of `policies` in
 * `sandboxPolicy.type`. Mixing them up is an error: `thread/start` with `readOnly` gets "unknown
 * sandbox readOnly".
 */
const sandboxes = ['read-only', 'workspace-write', 'danger-full-access'];
const policies = ['readOnly', 'workspaceWrite', 'dangerFullAccess'];
/**
 * `null` is a valid effort, but a turn that omits the field is rejected, because `undefined` isn't
 * in the list.
 */
const efforts = [null, 'minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra', 'persistent'];

const send = (message) => process.stdout.write(`${JSON.stringify(message)}\n`);
const notify = (method, params) => send({ method, params });

/**
 * Streams one item under a single id: it starts with empty text, grows by deltas of up to four
 * words, and completes with the whole text again. A client can thus join the deltas or wait for
 * the last event.
 */
async function sendMessage(turn, itemId, text) {
  notify('item/started', { ...turn, item: { id: itemId, type: 'agentMessage', text: '' } });
  await writeInPieces(text, (delta) =>
    notify('item/agentMessage/delta', { ...turn, itemId, delta }),
  );
  notify('item/completed', { ...turn, item: { id: itemId, type: 'agentMessage', text } });
}

async function takeTurn({ threadId, input, model, summary, outputSchema }, traits) {
  const turn = { threadId, turnId: 'turn-1' };
  // Hangs before `turn/started`, so the client gets the reply to its request and then no event of
  // the turn.
  if (traits.has('hang')) await hang();
  notify('turn/started', turn);

  const failure = findCodexFailure(traits, model);
  // With the trait `fail`, this sends "Reconnecting... 2/5" and "Reconnecting... 3/5" with the
  // failure's details. With `offline` alone there is no failure, so the details are null.
  for (const message of listCodexRetries(traits, failure)) {
    const additionalDetails = failure?.message ?? null;
    const codexErrorInfo = failure?.info ?? null;
    const error = { message, additionalDetails, codexErrorInfo };
    notify('error', { ...turn, error, willRetry: true });
  }
  if (traits.has('offline')) await hang();
  // A failed turn ends with two events: an `error` that won't be retried, then `turn/completed`
  // with status `failed` and the same error.
  if (failure) {
    const error = { message: failure.message, codexErrorInfo: failure.info };
    notify('error', { ...turn, error, willRetry: false });
    notify('turn/completed', { threadId, turn: { id: 'turn-1', status: 'failed', error } });
    return;
  }

  if (summary === 'auto') {
    const delta = 'Reading the figures of the demo. ';
    notify('item/reasoning/summaryTextDelta', { ...turn, itemId: 'reasoning-1', delta });
  }
  if (traits.has('own-tool')) {
    await sendMessage(turn, 'item-0', 'I will look it up.');
    notify('item/completed', { ...turn, item: { id: 'search-1', type: 'webSearch' } });
  }
  const prompt = input.map(({ text }) => text).join('\n');
  const answer = await createAnswer({ prompt, schema: outputSchema, isStreamed: true }, traits);
  // Leaves `item-lost` started but never completed. The full answer follows as `item-1`, so a
  // client that keeps both shows the lost words too.
  if (traits.has('reconnect')) {
    const item = { id: 'item-lost', type: 'agentMessage', text: '' };
    notify('item/started', { ...turn, item });
    const delta = 'These words were lost';
    notify('item/agentMessage/delta', { ...turn, itemId: item.id, delta });
    notify('error', { ...turn, error: { message: 'Reconnecting... 1/5' }, willRetry: true });
  }
  if (answer) await sendMessage(turn, 'item-1', answer);
  // The whole answer is out by now; only `turn/completed` stays away.
  if (traits.has('linger')) await hang();
  notify('turn/completed', { threadId, turn: { id: 'turn-1', status: 'completed', error: null } });
}

/** Runs until its input closes. It doesn't exit after a turn. */
export async function serveConversation(traits) {
  // Set by the notification `initialized`, not by the request `initialize`. Until then, other
  // requests fail with "Not initialized".
  let isInitialized = false;
  const threads = new Set();

  /** Sends the handler's result; an exception becomes an error reply. */
  function handle(method, params) {
    if (method === 'initialize') {
      if (!params?.clientInfo?.name) throw new Error('clientInfo.name is missing.');
      return { userAgent: 'codex (demo)' };
    }
    if (!isInitialized) throw new Error('Not initialized');
    if (method === 'thread/start') {
      if (!sandboxes.includes(params.sandbox)) throw new Error(`unknown sandbox ${params.sandbox}`);
      // Threads are never removed from the set, so its size gives unique ids: `thread-1`, then
      // `thread-2`.
      const id = `thread-${threads.size + 1}`;
      threads.add(id);
      return { thread: { id } };
    }
    if (method !== 'turn/start') throw new Error(`unknown method ${method}`);
    if (!threads.has(params.threadId)) throw new Error(`thread not found: ${params.threadId}`);
    if (!policies.includes(params.sandboxPolicy?.type)) throw new Error('unknown sandboxPolicy');
    if (!efforts.includes(params.effort)) throw new Error(`unknown effort ${params.effort}`);
    const schemaFault = params.outputSchema && findSchemaFault(params.outputSchema);
    if (schemaFault) throw new Error(schemaFault);
    return { turn: { id: 'turn-1', status: 'inProgress' } };
  }

  for await (const line of createInterface({ input: process.stdin })) {
    record({ input: `${line}\n` });
    const { id, method, params } = JSON.parse(line);
    // A message without an id is a notification and gets no reply, even if its method is unknown.
    if (id === undefined) {
      isInitialized ||= method === 'initialized';
      continue;
    }
    try {
      send({ id, result: handle(method, params) });
    } catch (error) {
      // The code is JSON-RPC's "Invalid Request". Skipping the rest keeps a rejected `turn/start`
      // from starting a turn.
      send({ id, error: { code: -32600, message: error.message } });
      continue;
    }
    // Not awaited, because the next line may interrupt the turn.
    if (method === 'turn/start') void takeTurn(params, traits);
  }
}
