import { monitorEventLoopDelay } from 'node:perf_hooks';
import { Worker } from 'node:worker_threads';

const client = `
  const { parentPort, workerData } = require('node:worker_threads');
  fetch(workerData).then(async (reply) => {
    const { byteLength } = await reply.arrayBuffer();
    parentPort.postMessage(reply.status + ', ' + (byteLength / 1e6).toFixed(1) + ' MB');
  });`;

/**
 * Says how long a request to this process took, and how long it blocked the event loop. Another
 * thread sends it, so that reading the response doesn't load the server's thread.
 */
export async function timeRequest(url: string): Promise<string> {
  const delay = monitorEventLoopDelay({ resolution: 5 });
  delay.enable();
  const startedAt = performance.now();
  const worker = new Worker(client, { eval: true, workerData: url });
  const reply = await new Promise((resolve, reject) =>
    worker.once('message', resolve).once('error', reject),
  );
  const totalMs = Math.round(performance.now() - startedAt);
  delay.disable();
  return `${totalMs} ms, held for ${Math.round(delay.max / 1e6)} ms (${String(reply)})`;
}
