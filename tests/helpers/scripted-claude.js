#!/usr/bin/env node
/** A fake Claude Code that runs the steps in the user's message. See `script` in copilot.ts. */
import { text as readAll } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';

const prompt = await readAll(process.stdin);
const steps = JSON.parse(/^User question:\nSCRIPT (.*)$/m.exec(prompt)[1]);
const [, labUrl] = /POST (\S+\/python-strategies)\//.exec(prompt);
// The last one, as the message may quote others.
const [, turnKey] = /[^]*_TOOL_CALLS_JSON_(\w+)>>>/.exec(prompt);
const [, history] = /^Conversation history:\n(.*)$/m.exec(prompt);
let answer = '';

const print = (event) => console.log(JSON.stringify({ type: 'stream_event', event }));

for (const { say, post, body, pauseMs } of steps) {
  if (say) {
    const text = say
      .replace('$PID', process.pid)
      .replace('$HISTORY', history)
      .replace('$NOW', Date.now())
      .replaceAll('_TURN>>>', `_${turnKey}>>>`);
    answer += text;
    print({ type: 'content_block_delta', delta: { type: 'text_delta', text } });
  }
  if (post !== undefined) {
    // The result contains only the text after the last command.
    answer = '';
    print({ type: 'content_block_start', content_block: { type: 'tool_use' } });
    const headers = { 'Content-Type': 'application/json' };
    const request = { method: 'POST', headers, body: JSON.stringify(body) };
    const reply = await globalThis.fetch(`${labUrl}${post}`, request);
    if (!reply.ok) throw new Error(await reply.text());
  }
  if (pauseMs) await wait(pauseMs);
}
console.log(JSON.stringify({ type: 'result', result: answer }));
