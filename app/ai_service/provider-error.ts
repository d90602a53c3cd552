import type { CodedText } from '../shared/coded-texts';
import { AppError, type AppErrorOptions } from '../shared/errors';
import { extractStderrTail } from './output-tail';

export interface AiProviderErrorOptions extends AppErrorOptions {
  provider?: string;
  model?: string;
  details?: string | undefined;
  output?: { stdout: string; stderr: string };
  /** Exit code of a failed tool. Null if a signal ended it. */
  exitCode?: number | null;
  timedOut?: boolean;
  aborted?: boolean;
}

/** Thrown if an agent tool returns no answer. Show the user `details` if set, else the message. */
export class AiProviderError extends AppError {
  override name = 'AiProviderError';
  declare readonly details: string | undefined;
  readonly provider: string | null;
  readonly model: string | null;
  readonly stdoutTail: string | null;
  readonly stderrTail: string | null;
  readonly exitCode: number | null | undefined;
  readonly timedOut: boolean;
  readonly aborted: boolean;

  constructor(message: string | CodedText, options: AiProviderErrorOptions = {}) {
    super(message, options);
    this.provider = options.provider || null;
    this.model = options.model || null;
    this.stdoutTail = extractStderrTail(options.output?.stdout);
    this.stderrTail = extractStderrTail(options.output?.stderr);
    this.exitCode = options.exitCode;
    this.timedOut = options.timedOut ?? false;
    this.aborted = options.aborted ?? false;
  }
}
