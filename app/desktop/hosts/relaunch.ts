/**
 * With this exit code an unpackaged app asks `npm start` to start it again. It can't do so itself:
 * the new process would be out of reach of the terminal.
 */
export const RELAUNCH_EXIT_CODE = 75;
