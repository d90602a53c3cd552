/** All that a page finds of the desktop process on its window, whichever shell shows it. */
export const bridgeObjects = {
  nimbrelAuth: ['startGoogleSignIn'],
  nimbrelShell: ['platform', 'customTitleBar', 'openExternal'],
  nimbrelUpdater: [
    'getAppVersion',
    'restartApp',
    'getPendingUpdate',
    'restartAndInstall',
    'getDownloadProgress',
    'onUpdateReady',
    'onDownloadProgress',
    'onDownloadError',
  ],
  nimbrelTelemetry: ['getConfig', 'onMainError'],
  nimbrelIBGateway: ['open', 'restart'],
  nimbrelNotifications: ['show'],
  nimbrelIdle: ['getState', 'onStateChange'],
};
