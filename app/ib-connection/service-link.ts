/** Sends commands to the persistent IB service, and restarts it as needed. */
import { existsSync } from 'node:fs';
import path from 'node:path';
import type { IbConnectionState } from './state';
import { assertValidIbPort, describeIbConnection, readIbAddress, readIbClientIds } from './config';
import { createLogger } from '../platform/logger';
import { codedText, type CodedText } from '../shared/coded-texts';
import { APP_FILES_ROOT, findPython } from '../python-runtime';
import { AppError } from '../shared/errors';
import type { IbServiceAnswers, SendIbServiceCommand } from './commands';
import { startIbServiceProcess, type IbServiceProcess } from './service-process';

const logger = createLogger('IB Service');
const SCRIPT = path.join(APP_FILES_ROOT, 'ib_persistent_service.py');
/**
 * Applies if the caller gives no limit. The time counts from when the command is handed to the
 * process, so a slow start doesn't use it up.
 */
const ANSWER_TIMEOUT_MS = 15_000;

type Action = keyof IbServiceAnswers;

/** Concurrent calls with the same parameters share one reply. */
const sharedReads: readonly Action[] = ['ping', 'get_account', 'read_account'];

/**
 * Marks a failure that came before the command was handed over, so it can't have taken effect.
 * Failures after that point carry the outcome `unknown` instead.
 */
const notSent = (reason: string | CodedText) => new AppError(reason, { outcome: 'notSent' });

export interface IbServiceLinkOptions {
  ib: Pick<IbConnectionState, 'setError' | 'clearError' | 'detectError'>;
  /** Runs before each start of the service: detects the API's port. */
  prepare: () => Promise<unknown>;
  onEvent: (event: string) => void;
  now?: () => number;
}

export type IbServiceLink = ReturnType<typeof createIbServiceLink>;

export function createIbServiceLink({
  ib,
  prepare,
  onEvent,
  now = Date.now,
}: IbServiceLinkOptions) {
  // The description is kept from the start of the process, so it tells what the service really
  // uses even if the settings have changed since.
  let service: { process: IbServiceProcess; connection: string } | null = null;
  let commandsSent = 0;
  let isStopped = false;
  // Replies to shared reads that are still awaited, keyed by action and parameters. Nothing is
  // cached once a reply has arrived.
  const underWay = new Map<string, Promise<unknown>>();

  function start(interpreter: string): IbServiceProcess {
    // Tested here and not only on sending, because the server may stop while a command waits in
    // `ensure`.
    if (isStopped) throw notSent('The server is shutting down.');
    if (!existsSync(SCRIPT)) throw notSent('IB persistent service script not found.');
    assertValidIbPort();
    const clientIds = readIbClientIds();
    // The keys become the script's option names: `port: 7497` turns into `--port 7497`.
    const settings = {
      ...readIbAddress(),
      'client-id': clientIds.reading,
      'submit-client-id': clientIds.placing,
      'cancel-client-id': clientIds.cancelling,
    };
    const process = startIbServiceProcess({
      interpreter,
      args: [
        SCRIPT,
        ...Object.entries(settings).flatMap(([name, value]) => [`--${name}`, `${value}`]),
      ],
      onEvent(event) {
        // Reads that began before the event may miss the change.
        underWay.clear();
        onEvent(event);
      },
      onComplaint: ib.detectError,
      onExit() {
        // After a reset the variable holds null or a newer process, and a late exit of the old one
        // must not touch either.
        if (service?.process !== process) return;
        service = null;
        ib.setError(codedText('IB_SERVICE_STOPPED'));
      },
    });
    if (!process.isRunning) throw notSent('Failed to start IB persistent service.');
    logger.info('Started persistent IB service');
    service = { process, connection: describeIbConnection() };
    return process;
  }

  // Returns the running service or starts one. Several commands can wait here at once; since
  // `start` is synchronous, the first to get through sets `service` and the others find it.
  async function ensure(): Promise<IbServiceProcess> {
    if (service?.process.isRunning) return service.process;
    const interpreter = await findPython();
    // Must finish before `start`, which validates the port and reads the address that this may
    // have set.
    await prepare();
    // Another command may have started it meanwhile.
    return service?.process.isRunning ? service.process : start(interpreter);
  }

  function share(question: string, ask: () => Promise<unknown>): Promise<unknown> {
    const shared = underWay.get(question);
    if (shared) return shared;
    // A failure is shared like a reply, and is then forgotten, so the next call asks again.
    const answer = ask().finally(() => {
      // After an event has cleared the map, a newer read may stand under the same key. The older
      // one must not remove it when it settles.
      if (underWay.get(question) === answer) underWay.delete(question);
    });
    underWay.set(question, answer);
    return answer;
  }

  // Rejects what is pending and lets go of the process without waiting for its exit.
  function end(reason: string): void {
    underWay.clear();
    service?.process.stop(reason);
    service = null;
  }

  const send = (
    action: Action,
    parameters: Record<string, unknown> = {},
    timeoutMs = ANSWER_TIMEOUT_MS,
  ): Promise<unknown> => {
    const ask = async () => {
      const process = await ensure();
      // The counter keeps ids unique within one millisecond: two commands at time 5 become
      // `req_1_5` and `req_2_5`.
      const requestId = `req_${++commandsSent}_${now()}`;
      return process.ask({ requestId, action, ...parameters }, timeoutMs);
    };
    // Two equal orders are two orders, so anything that isn't a listed read goes out each time.
    // The key is plain JSON, so parameters in a different order aren't shared.
    return sharedReads.includes(action) ? share(JSON.stringify([action, parameters]), ask) : ask();
  };

  return {
    // Replies aren't validated: the script is ours.
    send: send as SendIbServiceCommand,
    /** What `describeIbConnection` returned when the running service was started; null if none runs. */
    getConnection: () => service?.connection ?? null,
    /** Stops the service and rejects all pending commands. The next command restarts it. */
    reset(reason: string): void {
      if (service?.process.isRunning) logger.info(`Restart requested: ${reason}`);
      end(reason);
      // The error belonged to the connection that was just dropped. Kept, it would block market
      // data until some later success.
      ib.clearError();
    },
    /** Stops the service for good. */
    stop: (): void => {
      // Set before the service is ended, so that a command still waiting in `ensure` can't start a
      // new one.
      isStopped = true;
      end('The server is shutting down.');
    },
  };
}
