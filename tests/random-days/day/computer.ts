/** The user's computer: a server with its files, and the windows that are open. */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { ClientStrategyDocument } from '../../../app/shared/client-strategies';
import type { Market } from '../market/market';
import { createDayProvider } from '../market/provider';
import { openDayWindow, type DayWindow } from '../page';
import { SharedLocks, SharedStorage } from '../page/browser';
import { startDayServer, type DayServer } from '../server';
import type { DayClock } from '../world/clock';
import type { HttpReply, HttpRequest } from '../world/http-exchange';
import { SYMBOLS } from './plan';
import { SimulationRecords } from '../brokers/simulation-records';

/** In memory, where there is such a folder. */
const fastFolder = existsSync('/dev/shm') ? '/dev/shm' : tmpdir();

export interface ComputerOptions {
  clock: DayClock;
  market: Market;
  /** How long each way of a request takes. */
  nextDelayMs: () => number;
  console: Partial<Console>;
  /** Whether the user looks at the windows. */
  isWatched: boolean;
}

export class Computer {
  readonly windows: DayWindow[] = [];
  readonly simulation = new SimulationRecords();
  /** The latest price of each symbol that the running server has received live. */
  readonly prices = new Map<string, number>();
  readonly storage = new SharedStorage();
  private readonly locks = new SharedLocks();
  private readonly folder = mkdtempSync(path.join(fastFolder, 'nimbrel-day-'));
  private server: DayServer | null = null;
  private windowCount = 0;

  constructor(private readonly options: ComputerOptions) {
    this.storage.write('trading_watchlist', JSON.stringify(SYMBOLS.map((symbol) => ({ symbol }))));
  }

  async startServer(): Promise<void> {
    if (this.server) return;
    const { clock, market, console } = this.options;
    this.prices.clear();
    this.server = await startDayServer({
      clock,
      console,
      folder: this.folder,
      createProvider: (time) =>
        createDayProvider(market, time, (symbol, price) => this.prices.set(symbol, price)),
      simulationStores: this.simulation,
    });
  }

  killServer(): void {
    this.server?.kill();
    this.server = null;
    this.windows.forEach((window) => window.loseConnection());
  }

  async openWindow(): Promise<void> {
    const { clock, console, isWatched } = this.options;
    this.windowCount += 1;
    this.windows.push(
      await openDayWindow({
        name: `window${this.windowCount}`,
        clock,
        console,
        isWatched,
        storage: this.storage,
        locks: this.locks,
        findHub: () => this.server?.events ?? null,
        send: (request) => this.send(request),
      }),
    );
  }

  closeWindow(window: DayWindow): void {
    window.close();
    this.windows.splice(this.windows.indexOf(window), 1);
  }

  /** Rejects like `fetch` if there is no server, or if it dies before it has replied. */
  async send(request: HttpRequest): Promise<HttpReply> {
    const { clock, nextDelayMs } = this.options;
    const pass = () => new Promise<void>((resolve) => clock.after(nextDelayMs(), resolve));
    await pass();
    const { server } = this;
    const reply = await (server && Promise.race([server.handle(request), server.killed]));
    await pass();
    if (!reply || server !== this.server) throw new TypeError('Failed to fetch');
    return reply;
  }

  /** Calls a route as the judge, who sees the account as it is, at once. */
  async read<Reply>(url: string): Promise<Reply> {
    const request = { method: 'GET', url, headers: {}, body: '' };
    const reply = await this.server!.handle(request);
    return JSON.parse(reply.body) as Reply;
  }

  storeStrategies(strategies: readonly ClientStrategyDocument[]): void {
    mkdirSync(path.join(this.folder, 'data'), { recursive: true });
    writeFileSync(path.join(this.folder, 'data/strategies.json'), JSON.stringify(strategies));
  }

  shutDown(): void {
    this.killServer();
    [...this.windows].forEach((window) => this.closeWindow(window));
    rmSync(this.folder, { recursive: true });
  }
}
