import type { BridgeInvocations, BridgePushes, DesktopBridge } from '../../shared/desktop-bridge';

/**
 * The result of a bridge call. Errors are sent as text, because no host transfers more than their
 * message.
 */
export type BridgeReply = { value: unknown } | { error: string };

/** How a page script reaches the desktop process. Each host implements it. */
export interface BridgeTransport {
  ask(channel: string, argument: unknown): Promise<BridgeReply>;
  /** Called once. The listener receives every pushed message. */
  listen(listener: (channel: string, payload: unknown) => void): void;
}

/** Creates the bridge objects on the page's window. Runs before the page's own code. */
export function createBridge(
  transport: BridgeTransport,
  shell: Pick<DesktopBridge['nimbrelShell'], 'platform' | 'customTitleBar'>,
): DesktopBridge {
  type Subscription = { channel: string; callback: (payload: never) => void };
  const subscriptions = new Set<Subscription>();

  transport.listen((channel, payload) => {
    for (const subscription of [...subscriptions]) {
      if (subscription.channel === channel) subscription.callback(payload as never);
    }
  });

  function ask<Channel extends keyof BridgeInvocations>(channel: Channel) {
    type Question = BridgeInvocations[Channel];
    return async (...args: Parameters<Question>): Promise<ReturnType<Question>> => {
      const reply = await transport.ask(channel, args[0]);
      if ('error' in reply) throw new Error(reply.error);
      return reply.value as ReturnType<Question>;
    };
  }

  function subscribe<Channel extends keyof BridgePushes>(channel: Channel) {
    return (callback: (payload: BridgePushes[Channel]) => void): (() => void) => {
      const subscription: Subscription = { channel, callback };
      subscriptions.add(subscription);
      return () => void subscriptions.delete(subscription);
    };
  }

  return {
    nimbrelAuth: { startGoogleSignIn: ask('auth:google-sign-in') },
    nimbrelShell: {
      ...shell,
      openExternal: ask('shell:open-external'),
      runsServer: ask('shell:runs-server'),
    },
    nimbrelUpdater: {
      getAppVersion: ask('app:get-version'),
      restartApp: ask('app:restart'),
      getPendingUpdate: ask('updater:get-pending'),
      restartAndInstall: ask('updater:restart-and-install'),
      getDownloadProgress: ask('updater:get-download-progress'),
      onUpdateReady: subscribe('updater:update-ready'),
      onDownloadProgress: subscribe('updater:download-progress'),
      onDownloadError: subscribe('updater:download-error'),
    },
    nimbrelTelemetry: {
      getConfig: ask('telemetry:get-config'),
      onMainError: subscribe('telemetry:main-error'),
    },
    nimbrelIBGateway: { open: ask('ib-gateway:open'), restart: ask('ib-gateway:restart') },
    nimbrelNotifications: { show: ask('notifications:show') },
    nimbrelIdle: {
      getState: ask('idle:get-state'),
      onStateChange: subscribe('idle:state-changed'),
    },
  };
}
