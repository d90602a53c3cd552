import type { BridgeReply } from './bridge-script';
import type {
  ChromiumPageSettings,
  HostMessage,
  PageMessage,
  WindowMessage,
} from './chromium-page';
import type { DevToolsPage } from './devtools-pipe';
import type { Notice } from './host';

const sendName = 'nimbrelSend';
const receiveName = 'nimbrelReceive';

export interface ChromiumBridgeOptions {
  page: DevToolsPage;
  /** The page's target id, which is also the id of its top frame. */
  targetId: string;
  origin: string;
  /** Source of the built `chromium-page`. */
  script: string;
  answer: (channel: string, argument: unknown) => Promise<BridgeReply>;
  onWindowMessage: (message: WindowMessage) => void;
}

interface ScriptContext {
  id: number;
  uniqueId: string;
  origin: string;
  auxData: { isDefault: boolean; frameId: string };
}

/** The desktop side of the bridge to a page in Chromium. */
export async function connectChromiumPage(options: ChromiumBridgeOptions) {
  const { page, targetId, origin, answer, onWindowMessage } = options;
  const noticeClicks = new Map<number, () => void>();
  let lastNotice = 0;
  /** The execution context of the app's page, while it is open. */
  let context: ScriptContext | null = null;

  async function send(message: HostMessage, to = context): Promise<void> {
    if (!to) throw new Error('No page of the app is open.');
    const { exceptionDetails } = await page.send<{
      exceptionDetails?: { text: string; exception?: { description?: string } };
    }>('Runtime.evaluate', {
      expression: `${receiveName}(${JSON.stringify(message)})`,
      // By now, the context id alone could belong to the next page.
      uniqueContextId: to.uniqueId,
    });
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    }
  }

  function receive(message: PageMessage): void {
    if (message.type === 'question') {
      const asker = context;
      const { id, channel, argument } = message;
      // If the page has closed, nobody needs the reply.
      void answer(channel, argument)
        .then((reply) => send({ type: 'reply', id, reply }, asker))
        .catch(() => {});
    } else if (message.type === 'notice-click') {
      noticeClicks.get(message.id)?.();
      noticeClicks.delete(message.id);
    } else {
      onWindowMessage(message);
    }
  }

  page.on<{ context: ScriptContext }>('Runtime.executionContextCreated', (event) => {
    const { auxData } = event.context;
    const isAppPage = auxData.isDefault && auxData.frameId === targetId;
    if (isAppPage && event.context.origin === origin) context = event.context;
  });
  page.on('Runtime.executionContextsCleared', () => (context = null));
  page.on<{ name: string; payload: string; executionContextId: number }>(
    'Runtime.bindingCalled',
    ({ name, payload, executionContextId }) => {
      // The page script hides the function from other code; this check works whatever the page
      // finds.
      if (name !== sendName || executionContextId !== context?.id) return;
      receive(JSON.parse(payload) as PageMessage);
    },
  );

  const settings: ChromiumPageSettings = {
    sendName,
    receiveName,
    origin,
    platform: process.platform,
  };
  await Promise.all([
    page.send('Runtime.enable'),
    page.send('Runtime.addBinding', { name: sendName }),
    page.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `((settings) => {${options.script}\n})(${JSON.stringify(settings)})`,
    }),
  ]);

  return {
    /** Dropped if no page is open. */
    push(channel: string, payload: unknown): void {
      send({ type: 'push', channel, payload }).catch(() => {});
    },
    async notify({ onClick, ...notice }: Notice): Promise<void> {
      const id = ++lastNotice;
      // A click may come together with the reply.
      noticeClicks.set(id, onClick);
      await send({ type: 'notice', id, ...notice });
    },
  };
}

export type ChromiumBridge = Awaited<ReturnType<typeof connectChromiumPage>>;
