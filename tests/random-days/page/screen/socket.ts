/** Stands where the page's code imports its socket from. */
declare const openSocket: () => unknown;

export const io = () => openSocket();
