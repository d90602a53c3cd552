/** What Electron's main process and the preload script of its pages know each other by. */
export const ASK_CHANNEL = 'nimbrel:ask';
export const PUSH_CHANNEL = 'nimbrel:push';
/** An argument of the page's process that ends with the origin of the app's pages. */
export const ORIGIN_ARGUMENT = '--nimbrel-origin=';
