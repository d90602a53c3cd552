/**
 * Runs before the page's own code, in an isolated context. Sandboxed, so it is built into one file.
 */
import { contextBridge, ipcRenderer } from 'electron';
import { createBridge, type BridgeReply } from './bridge-script';
import { ASK_CHANNEL, ORIGIN_ARGUMENT, PUSH_CHANNEL } from './electron-channels';

const page = globalThis as unknown as { location: { origin: string } };

if (process.argv.includes(ORIGIN_ARGUMENT + page.location.origin)) {
  const bridge = createBridge(
    {
      ask: (channel, argument) =>
        ipcRenderer.invoke(ASK_CHANNEL, channel, argument) as Promise<BridgeReply>,
      listen: (listener) => {
        ipcRenderer.on(PUSH_CHANNEL, (_event, channel: string, payload: unknown) =>
          listener(channel, payload),
        );
      },
    },
    { platform: process.platform, customTitleBar: true },
  );
  for (const [name, object] of Object.entries(bridge)) {
    contextBridge.exposeInMainWorld(name, object);
  }
}
