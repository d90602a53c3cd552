import { createStore } from '../store';

/** The outcome of the latest attempt to connect to the event channel, by any socket of the page. */
export const serverLink = createStore({ isUnreachable: false });
