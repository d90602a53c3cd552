import { startLineProcess } from '../platform/line-process';
import { createLogger } from '../platform/logger';
import { APP_FILES_ROOT, buildPythonEnv } from '../python-runtime';
import { codedText, type CodedText } from '../shared/coded-texts';
import { AppError } from '../shared/errors';
import { readReply } from './service-texts';

const logger = createLogger('IB Service');

/** A line of the service's output: the reply to a command, or a pushed event. */
interface ServiceLine {
  requestId?: string;
  data?: unknown;
  error?: string;
  event?: string;
}

interface PendingCommand {
  resolve: (data: unknown) => void;
  reject: (reason: Error) => void;
  timer: NodeJS.Timeout;
}

export interface IbCommand {
  requestId: string;
  action: string;
  [parameter: string]: unknown;
}

export interface IbServiceProcessOptions {
  interpreter: string;
  /** Includes the script's path. */
  args: string[];
  onEvent: (event: string) => void;
  /** Receives the service's error output, such as the reason of a lost connection. */
  onComplaint: (text: string) => void;
  /** Called when the process exits by itself. */
  onExit: () => void;
}

export type IbServiceProcess = ReturnType<typeof startIbServiceProcess>;

/** A command may have been carried out before the service fell silent. */
const unanswered = (reason: string | CodedText) => new AppError(reason, { outcome: 'unknown' });

export function startIbServiceProcess({
  interpreter,
  args,
  onEvent,
  onComplaint,
  onExit,
}: IbServiceProcessOptions) {
  const pending = new Map<string, PendingCommand>();
  let isStopped = false;

  function take(requestId: string): PendingCommand | undefined {
    const command = pending.get(requestId);
    clearTimeout(command?.timer);
    pending.delete(requestId);
    return command;
  }

  function failAll(reason: string): void {
    for (const requestId of [...pending.keys()]) {
      take(requestId)?.reject(unanswered(reason));
    }
  }

  function readLine(line: string): void {
    let message: ServiceLine | null;
    try {
      message = JSON.parse(line) as ServiceLine | null;
    } catch {
      logger.warn('Failed to parse response:', line);
      return;
    }
    const { requestId, data, error, event } = message ?? {};
    if (requestId) {
      // The reply to a command that has timed out.
      const command = take(requestId);
      if (error) command?.reject(unanswered(error));
      else command?.resolve(readReply(data));
    } else if (event && !isStopped) {
      onEvent(event);
    }
  }

  const child = startLineProcess(interpreter, ['-u', ...args], {
    cwd: APP_FILES_ROOT,
    env: buildPythonEnv(interpreter),
    onLine: readLine,
    onErrorOutput(output) {
      const text = output.trim();
      if (!text) return;
      logger.info(text);
      if (!isStopped) onComplaint(text);
    },
    onError: (error) => logger.warn(`${interpreter}:`, error.message),
    onExit({ code, signal }) {
      logger.info(`Process exited (code=${code}, signal=${signal})`);
      failAll('IB service process exited');
      if (!isStopped) onExit();
    },
  });

  return {
    get isRunning(): boolean {
      return child.isRunning;
    },
    /** Replies are matched by `requestId` and may arrive in any order. */
    ask: (command: IbCommand, timeoutMs: number) =>
      new Promise<unknown>((resolve, reject) => {
        const { requestId, action } = command;
        child.send(command);
        const timer = setTimeout(() => {
          take(requestId);
          reject(unanswered(codedText('IB_SERVICE_TIMEOUT', { action })));
        }, timeoutMs);
        pending.set(requestId, { resolve, reject, timer });
      }),
    /** Rejects pending commands with the reason, and ignores all further output. */
    stop(reason: string): void {
      isStopped = true;
      failAll(reason);
      child.stop();
    },
  };
}
