/** The user's computer: a server with its files, and the windows that are open. */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createBits } from '../../../stand-ins/market-feed/random';
import type { StrategyExecutionLogEntry } from '../../../app/shared/strategy-executions';
import { DayAlpaca } from '../brokers/alpaca';
import { noBroker, type AccountId, type DayBroker } from '../brokers/broker';
import { DayIb } from '../brokers/ib';
import { DaySimulation } from '../brokers/simulation';
import { LabBook } from '../lab/lab-book';
import type { Market } from '../market/market';
import type { Transfer } from '../happenings/holdings';
import { createDayProvider } from '../market/provider';
import { openDayWindow, type DayWindow } from '../page';
import { SharedLocks, SharedStorage } from '../page/browser';
import { Person } from '../people/person';
import { startDayServer, type DayServer } from '../server';
import type { Edit, StrategyBook } from '../strategies/book';
import type { DayClock } from '../world/clock';
import type { HttpReply, HttpRequest } from '../world/http-exchange';
import type { DayPlan } from './plan';
import { SYMBOLS } from './symbols';
import { Timeline } from './timeline';

/** In memory, where there is such a folder. */
const fastFolder = existsSync('/dev/shm') ? '/dev/shm' : tmpdir();

const STEP_MS = 100;

/** How long each way of a request takes at most. */
const MAX_DELAY_MS = 40;

const realRandom = Math.random;

/** The plan's seed decides on all that is random there. */
export interface ComputerOptions
  extends Pick<DayPlan, 'account' | 'isWatched' | 'seed'>, Partial<Pick<DayPlan, 'feePerShare'>> {
  environment?: Record<string, string>;
  clock: DayClock;
  market: Market;
}

export class Computer {
  readonly windows: DayWindow[] = [];
  readonly person: Person;
  /** The active account's. */
  broker: DayBroker;
  readonly alpaca: DayAlpaca;
  readonly ib: DayIb;
  /** Client strategies, as the user wants them. Days of the lab have none. */
  strategies!: StrategyBook;
  readonly lab = new LabBook(this);
  private readonly simulation: DaySimulation;
  private readonly accounts: Record<AccountId, DayBroker>;
  private readonly storage = new SharedStorage();
  private readonly locks = new SharedLocks();
  private readonly folder = mkdtempSync(path.join(fastFolder, 'nimbrel-day-'));
  private server: DayServer | null = null;
  private windowCount = 0;
  /** When a window or the server ended, perhaps in the middle of something. */
  readonly breaks: number[] = [];
  readonly activeAccounts = new Timeline<AccountId>();
  /** Whether the app runs, with a window. */
  private readonly presence = new Timeline<boolean>();

  private readonly nextBits;

  constructor(private readonly options: ComputerOptions) {
    this.nextBits = createBits(options.seed);
    const { account, market, clock } = options;
    Math.random = () => this.nextBits() / 2 ** 32;
    this.simulation = new DaySimulation(clock, options.feePerShare ?? 0);
    this.alpaca = new DayAlpaca(market, clock);
    this.ib = new DayIb(market, clock);
    this.accounts = {
      none: noBroker,
      simulation: this.simulation,
      alpaca: this.alpaca,
      alpacaOther: new DayAlpaca(market, clock, { number: 'PA2' }),
      alpacaLive: new DayAlpaca(market, clock, { number: '3', tradingMode: 'live' }),
      ib: this.ib,
      ibOther: new DayIb(market, clock, { port: 4001, accountId: 'DU7654321' }),
    };
    this.person = new Person(clock);
    this.broker = this.accounts[account];
    this.activeAccounts.change(account, clock.now);
    this.storage.write('trading_watchlist', JSON.stringify(SYMBOLS.map((symbol) => ({ symbol }))));
  }

  private readonly noteBreak = () => void this.breaks.push(this.options.clock.now);

  private readonly notePresence = () =>
    this.presence.change(this.server !== null && this.windows.length > 0, this.options.clock.now);

  wasOpen = (from: number, to: number) => this.presence.list(from, to).every(Boolean);

  async start(held: readonly Transfer[] = []): Promise<void> {
    await this.broker.open?.();
    for (const { symbol, shares, price } of held) this.broker.receive?.(symbol, shares, price);
    await this.startServer();
  }

  async chooseAccount(id: AccountId): Promise<void> {
    await this.accounts[id].open?.();
    this.noteChoice(id);
    this.server?.changeSettings(this.broker.environment);
  }

  /** The two logins of Interactive Brokers change places: another account answers at the same port. */
  async changeIbLogin(): Promise<void> {
    if (!(this.broker instanceof DayIb)) return;
    const logins = this.list(DayIb);
    for (const login of logins) await login.open();
    const ports = logins.map(({ gateway }) => gateway.port);
    for (const { gateway } of logins) await gateway.logOut();
    for (const { gateway } of logins) await gateway.logIn(ports.pop());
    this.noteChoice(this.broker === this.ib ? 'ibOther' : 'ib');
  }

  private noteChoice(id: AccountId): void {
    this.broker = this.accounts[id];
    this.activeAccounts.change(id, this.options.clock.now);
  }

  /** Returns the accounts that have been active. */
  listChosen = () => [...new Set(this.activeAccounts.list(-Infinity, Infinity))];

  async startServer(): Promise<void> {
    if (this.server) return;
    const { clock, market, environment } = this.options;
    this.simulation.prices.clear();
    this.server = await startDayServer({
      clock,
      environment: {
        ...this.simulation.environment,
        ...this.alpaca.environment,
        ...this.broker.environment,
        ...environment,
      },
      folder: this.folder,
      createProvider: (time) => createDayProvider(market, time, this.simulation.takePrice),
      simulationStores: this.simulation,
      send: (request) =>
        this.travel(() => {
          const accounts = this.list(DayAlpaca);
          return accounts.find((one) => one.isAsked(request))!.handle(request);
        }),
      connect: (port, events) =>
        this.list(DayIb)
          .map((one) => one.connect(port, events))
          .find(Boolean) ?? null,
    });
    this.notePresence();
  }

  private list = <Broker extends DayBroker>(type: new (...given: never[]) => Broker): Broker[] =>
    Object.values(this.accounts).filter((one): one is Broker => one instanceof type);

  killServer(): void {
    this.noteBreak();
    this.server?.kill();
    this.server = null;
    this.notePresence();
    this.windows.forEach((window) => window.loseConnection());
  }

  async openWindow(): Promise<void> {
    const { isWatched, clock } = this.options;
    const name = `window${(this.windowCount += 1)}`;
    this.windows.push(
      await openDayWindow({
        name,
        clock,
        isWatched,
        ...this.person.listenTo(name),
        storage: this.storage,
        locks: this.locks,
        findHub: this.findHub,
        send: (request) => this.send(request),
      }),
    );
    this.notePresence();
  }

  closeWindow(window: DayWindow): void {
    this.noteBreak();
    window.close();
    this.person.noteSelection(window.name, null);
    this.windows.splice(this.windows.indexOf(window), 1);
    this.notePresence();
  }

  /** At least one window, unless the app runs already. */
  async openApp(): Promise<void> {
    await this.startServer();
    if (this.windows.length === 0) await this.openWindow();
  }

  closeApp(): void {
    this.killServer();
    [...this.windows].forEach((window) => this.closeWindow(window));
  }

  /** Rejects like `fetch` if there is no server, or if it dies before it has replied. */
  private async send(request: HttpRequest): Promise<HttpReply> {
    let server: DayServer | null = null;
    const reply = await this.travel(async () => {
      server = this.server;
      return server && server.handle(request);
    });
    if (!reply || server !== this.server) throw new TypeError('Failed to fetch');
    return reply;
  }

  /** A request and its reply each take a moment. */
  private async travel<Reply>(arrive: () => Promise<Reply>): Promise<Reply> {
    const pass = () =>
      new Promise<void>((resolve) => {
        this.options.clock.after(1 + (this.nextBits() % MAX_DELAY_MS), resolve);
      });
    await pass();
    try {
      return await arrive();
    } finally {
      await pass();
    }
  }

  findHub = () => this.server?.events ?? null;

  now = () => this.options.clock.now;

  wait = (delayMs: number) => this.options.clock.runUntil(this.options.clock.now + delayMs);

  read = <Reply>(url: string): Promise<Reply> => this.letTimePass(this.call<Reply>('GET', url));

  /** Until the server has answered, which may ask the broker first. */
  letTimePass = async <Reply>(asked: Promise<Reply>): Promise<Reply> => {
    let isAnswered = false;
    const reply = asked.finally(() => (isAnswered = true));
    do await this.wait(STEP_MS);
    while (!isAnswered);
    return reply;
  };

  /** Calls a route of the running server, without the way there. */
  private async call<Reply>(method: string, url: string, content?: object): Promise<Reply> {
    const headers = { 'content-type': 'application/json' };
    const sent = content ? JSON.stringify(content) : '';
    const { body } = await this.handle({ method, url, headers, body: sent });
    return JSON.parse(body) as Reply;
  }

  post = <Reply>(url: string, body: object) => this.call<Reply>('POST', url, body);

  handle = async (request: HttpRequest): Promise<HttpReply> =>
    (await this.server!.handle(request))!;

  storeLimits({ trades, loss }: DayPlan['limits']): void {
    const limits = { maxTradesPerDay: trades, maxDailyLoss: loss };
    this.storage.write('pre_live_risk_limits_v1', JSON.stringify(limits));
  }

  readExecutionLog(): StrategyExecutionLogEntry[] {
    const file = path.join(this.folder, 'data/strategy_executions.jsonl');
    const lines = existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
    return lines.map((line) => JSON.parse(line) as StrategyExecutionLogEntry);
  }

  storeStrategies(strategies: StrategyBook): void {
    this.strategies = strategies;
    mkdirSync(path.join(this.folder, 'data'), { recursive: true });
    const documents = strategies.ids.map(strategies.describe);
    writeFileSync(path.join(this.folder, 'data/strategies.json'), JSON.stringify(documents));
  }

  /** As the copilot and the user's own tools do. */
  async editStrategy(id: string, edit: Edit): Promise<void> {
    if (!this.server || !this.strategies.edit(id, edit, this.options.clock.now)) return;
    const method = edit === 'is deleted' ? 'DELETE' : 'PUT';
    await this.call(method, `/api/client-strategies/${id}`, this.strategies.describe(id));
  }

  shutDown(): void {
    this.closeApp();
    rmSync(this.folder, { recursive: true });
    Math.random = realRandom;
  }
}
