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
  /** The page's target, which is also the name of its top frame. */
  targetId: string;
  origin: string;
  /** The text of the built `chromium-page`. */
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

/** The desktop's end of the bridge to a page in Chromium. */
export async function connectChromiumPage(options: ChromiumBridgeOptions) {
  const { page, targetId, origin, answer, onWindowMessage } = options;
  const noticeClicks = new Map<number, () => void>();
  let lastNotice = 0;
  /** Where the app's page runs, while one is there. */
  let context: ScriptContext | null = null;

  async function tell(message: HostMessage, to = context): Promise<void> {
    if (!to) throw new Error('No page of the app is open.');
    const { exceptionDetails } = await page.send<{
      exceptionDetails?: { text: string; exception?: { description?: string } };
    }>('Runtime.evaluate', {
      expression: `${receiveName}(${JSON.stringify(message)})`,
      // Its number alone could by now be that of the next page.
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
      // A page that is gone needs no answer.
      void answer(channel, argument)
        .then((reply) => tell({ type: 'reply', id, reply }, asker))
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
      // The page script hides the function from all others; this holds whatever a page finds.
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
    /** Lost when no page is open. */
    push(channel: string, payload: unknown): void {
      tell({ type: 'push', channel, payload }).catch(() => {});
    },
    async notify({ onClick, ...notice }: Notice): Promise<void> {
      const id = ++lastNotice;
      await tell({ type: 'notice', id, ...notice });
      noticeClicks.set(id, onClick);
    },
  };
}

export type ChromiumBridge = Awaited<ReturnType<typeof connectChromiumPage>>;
