/** Runs a helper that waits and uses the network: in steps, so that its time is the day's. */
import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { PassThrough } from 'node:stream';
import type { Connect, Connection } from '../brokers/ib/gateway-socket';
import type { DayClock } from '../world/clock';
import { PYTHON } from './python';

/** What `run_in_steps.py` reports after each step. */
interface Report {
  output: string;
  errors: string;
  network: [number: number, event: 'connect' | 'data' | 'close', data: string | number][];
  /** When it is to run next by itself. */
  nextAt: number | null;
  /** Set when it has ended. */
  exitCode?: number;
}

const STEP_DELAY_MS = 1;

interface HelperOptions {
  connect: Connect;
  /** The script and its arguments. */
  args: readonly string[];
  env: NodeJS.ProcessEnv;
}

/** Has what the server uses of a `ChildProcess`. */
export class HelperInSteps extends EventEmitter {
  exitCode: number | null = null;
  signalCode: string | null = null;
  readonly stdin = new PassThrough();
  readonly stdout = new PassThrough();
  readonly stderr = new PassThrough();
  private readonly process: ReturnType<typeof spawn>;
  private readonly reports: AsyncIterator<string>;
  private readonly connections = new Map<number, Connection>();
  private commands: unknown[] = [];
  private network: [number: number, event: string, data: string][] = [];
  private cancelStep = () => {};
  private stepAt = Infinity;
  private isStepping = false;

  constructor(
    readonly pid: number,
    private readonly clock: DayClock,
    private readonly options: HelperOptions,
  ) {
    super();
    const { args, env } = options;
    this.process = spawn(PYTHON, [path.join(import.meta.dirname, 'run_in_steps.py')], {
      env,
      stdio: ['pipe', 'pipe', 'inherit'],
    });
    this.process.on('error', () => undefined);
    this.process.stdin!.on('error', () => undefined);
    this.reports = createInterface({ input: this.process.stdout! })[Symbol.asyncIterator]();
    createInterface({ input: this.stdin }).on('line', (line) => {
      this.commands.push(JSON.parse(line));
      this.stepSoon();
    });
    this.send({ now: clock.now, args });
    clock.hold(this.takeReport());
  }

  /** Ends it at once; the server hears of that a little later. */
  kill(signal: string | number = 'SIGTERM'): boolean {
    if (this.hasEnded()) return false;
    if (signal === 0) return true;
    this.signalCode = String(signal);
    this.end();
    return true;
  }

  private hasEnded = () => this.exitCode !== null || this.signalCode !== null;

  private send(step: object): void {
    this.process.stdin!.write(`${JSON.stringify(step)}\n`);
  }

  private stepSoon = () => this.stepNoLaterThan(this.clock.now + STEP_DELAY_MS);

  private stepNoLaterThan(time: number): void {
    if (this.isStepping || this.hasEnded() || time >= this.stepAt) return;
    this.cancelStep();
    this.stepAt = time;
    this.cancelStep = this.clock.after(Math.max(0, time - this.clock.now), () => {
      this.stepAt = Infinity;
      this.clock.hold(this.step());
    });
  }

  private async step(): Promise<void> {
    this.isStepping = true;
    this.send({ now: this.clock.now, commands: this.commands, network: this.network });
    this.commands = [];
    this.network = [];
    await this.takeReport();
  }

  private async takeReport(): Promise<void> {
    const { value, done } = (await this.reports.next()) as IteratorResult<string, undefined>;
    this.isStepping = false;
    if (this.hasEnded()) return;
    if (done) throw new Error(`${this.options.args[0]} ended without a report.`);
    const { output, errors, network, nextAt, exitCode } = JSON.parse(value) as Report;
    if (output) this.stdout.write(output);
    if (errors) this.stderr.write(errors);
    for (const [number, event, data] of network) {
      if (event === 'connect') this.open(number, Number(data));
      else if (event === 'data')
        this.connections.get(number)?.send(Buffer.from(String(data), 'base64'));
      else this.connections.get(number)?.close();
    }
    if (exitCode !== undefined) {
      this.exitCode = exitCode;
      this.end();
    } else if (this.commands.length + this.network.length > 0) this.stepSoon();
    else if (nextAt !== null) this.stepNoLaterThan(nextAt);
  }

  private open(number: number, port: number): void {
    const hear = (event: string, data = '') => {
      this.network.push([number, event, data]);
      this.stepSoon();
    };
    const connection = this.options.connect(port, {
      onData: (data) => hear('data', data.toString('base64')),
      onClose: () => hear('close'),
    });
    if (connection) this.connections.set(number, connection);
    hear(connection ? 'opened' : 'refused');
  }

  private end(): void {
    this.cancelStep();
    this.connections.forEach((connection) => connection.close());
    this.process.kill('SIGKILL');
    this.stdout.end();
    this.stderr.end();
    this.clock.after(STEP_DELAY_MS, () => {
      this.emit('exit', this.exitCode, this.signalCode);
      this.emit('close', this.exitCode, this.signalCode);
    });
  }
}
