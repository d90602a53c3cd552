import { once } from 'node:events';
import WebSocket from 'ws';

interface Reply {
  id: number;
  result?: unknown;
  error?: { message: string };
}

/** Drives a browser through its debugging port, without changing the visibility of its pages. */
export async function openDevTools(port: number) {
  const version = await fetch(`http://127.0.0.1:${port}/json/version`);
  const { webSocketDebuggerUrl } = (await version.json()) as { webSocketDebuggerUrl: string };
  const socket = new WebSocket(webSocketDebuggerUrl);
  await once(socket, 'open');

  let lastId = 0;
  const waiting = new Map<number, (reply: Reply) => void>();
  socket.on('message', (data: Buffer) => {
    const reply = JSON.parse(data.toString()) as Reply;
    waiting.get(reply.id)?.(reply);
  });
  async function send<Result>(
    method: string,
    params: Record<string, unknown> = {},
    sessionId?: string,
  ): Promise<Result> {
    const id = ++lastId;
    socket.send(JSON.stringify({ id, method, params, sessionId }));
    const { result, error } = await new Promise<Reply>((resolve) => waiting.set(id, resolve));
    if (error) throw new Error(`${method}: ${error.message}`);
    return result as Result;
  }
  const { targetInfos } = await send<{ targetInfos: { type: string; targetId: string }[] }>(
    'Target.getTargets',
  );
  const { targetId } = targetInfos.find(({ type }) => type === 'page')!;
  const { sessionId } = await send<{ sessionId: string }>('Target.attachToTarget', {
    targetId,
    flatten: true,
  });
  const { windowId } = await send<{ windowId: number }>('Browser.getWindowForTarget', { targetId });

  return {
    disconnect: () => socket.close(),
    /** Closes the window like the user. */
    closeWindow: () => send('Target.closeTarget', { targetId }),
    setBounds: (bounds: Record<string, unknown>) =>
      send('Browser.setWindowBounds', { windowId, bounds }),
    setScreenLocked: (isLocked: boolean) =>
      send(
        'Emulation.setIdleOverride',
        { isUserActive: true, isScreenUnlocked: !isLocked },
        sessionId,
      ),
    /** The value of an expression in the page. Promises are awaited. */
    async evaluate(expression: string): Promise<unknown> {
      const { result } = await send<{ result: { value: unknown } }>(
        'Runtime.evaluate',
        { expression, awaitPromise: true, returnByValue: true },
        sessionId,
      );
      return result.value;
    },
  };
}
