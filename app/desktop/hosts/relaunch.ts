/**
 * Exit code with which an unpackaged app asks `npm start` to restart it. It can't restart itself:
 * the new process would be detached from the terminal.
 */
export const RELAUNCH_EXIT_CODE = 75;
