/** The user's computer: a server with its files, and the windows that are open. */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createBits } from '../../../stand-ins/market-feed/random';
import type { PositionChange } from '../../../app/shared/broker-records';
import type { StrategyExecutionLogEntry } from '../../../app/shared/strategy-executions';
import { DayAlpaca } from '../brokers/alpaca';
import { noBroker, type AccountId, type DayBroker, type PlacedOrder } from '../brokers/broker';
import { DayIb } from '../brokers/ib';
import type { Connect } from '../brokers/ib/gateway-socket';
import { DaySimulation } from '../brokers/simulation';
import { LabBook } from '../lab/lab-book';
import type { Market } from '../market/market';
import { openDayWindow, type DayWindow } from '../page';
import { Browser } from '../page/browser';
import type { ShownStrategies } from '../page/screen/types';
import { Person } from '../people/person';
import { startDayServer, type DayServer } from '../server';
import { StrategyBook, type Edit } from '../strategies/book';
import { recordRuns, type StrategyRun } from '../strategies/runs';
import type { DayClock } from '../world/clock';
import type { HttpReply, HttpRequest } from '../world/http-exchange';
import type { DayPlan } from './plan';
import { SYMBOLS } from './symbols';
import { Timeline } from './timeline';

/** In memory, where there is such a folder. */
const fastFolder = existsSync('/dev/shm') ? '/dev/shm' : tmpdir();

const STEP_MS = 100;

/** How things are at a full minute. */
export interface Look {
  at: number;
  /** What they say about client strategies. */
  windows: ShownStrategies[];
  /** The positions of which the windows say that they have changed while the app was closed. */
  missedChanges: PositionChange[];
  /** The active one. */
  account: AccountId;
  /** Those that are open there. */
  orders: PlacedOrder[];
}

/** How long each way of a request takes at most. */
const MAX_DELAY_MS = 40;

const realRandom = Math.random;

export class Computer {
  readonly windows: DayWindow[] = [];
  readonly person = new Person(this);
  readonly alpaca: DayAlpaca;
  readonly ib: DayIb;
  readonly strategies: StrategyBook;
  /** Of client strategies, oldest first. */
  readonly runs: StrategyRun[] = [];
  readonly lab = new LabBook(this);
  readonly simulation: DaySimulation;
  readonly accounts: Record<AccountId, DayBroker>;
  /** The app's own. */
  private readonly browser = new Browser(true);
  /** Its data, which outlasts the server. */
  readonly folder = mkdtempSync(path.join(fastFolder, 'nimbrel-day-'));
  server: DayServer | null = null;
  private windowCount = 0;
  /** When a window or the server ended, perhaps in the middle of something. */
  readonly breaks: number[] = [];
  /** When a window was without live data, while it had its server. */
  readonly offline: { from: number; to: number }[] = [];
  readonly activeAccounts = new Timeline<AccountId>();
  /** The windows while there is a server: whether each is the app's own, in which strategies run. */
  private readonly presence = new Timeline<readonly boolean[]>();

  private readonly nextBits;

  /** The plan's seed decides on all that is random there. */
  constructor(
    readonly plan: DayPlan,
    readonly market: Market,
    readonly clock: DayClock,
  ) {
    this.nextBits = createBits(plan.seed);
    Math.random = () => this.nextBits() / 2 ** 32;
    this.simulation = new DaySimulation(clock, plan.feePerShare);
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
    this.activeAccounts.change(plan.account, clock.now);
    this.strategies = new StrategyBook(plan, market);
    recordRuns(this.runs);
    const { storage } = this.browser;
    storage.write('trading_watchlist', JSON.stringify(SYMBOLS.map((symbol) => ({ symbol }))));
    const { trades, loss } = plan.limits;
    const limits = { maxTradesPerDay: trades, maxDailyLoss: loss };
    storage.write('pre_live_risk_limits_v1', JSON.stringify(limits));
  }

  /** The active account's. */
  get broker(): DayBroker {
    return this.accounts[this.activeAccounts.latest!];
  }

  private hasWindow = () => this.windows.some(({ isOwn }) => isOwn);

  private notePresence(isBreak = false): void {
    if (isBreak) this.breaks.push(this.clock.now);
    const windows = this.server ? this.windows.map(({ isOwn }) => isOwn) : [];
    this.presence.change(windows, this.clock.now);
  }

  readonly looks: Look[] = [];

  look = (): void =>
    void this.looks.push({
      at: this.clock.now,
      windows: this.windows.map((window) => window.readStrategies()),
      missedChanges: this.windows.flatMap((window) => window.listMissedChanges()),
      account: this.activeAccounts.latest!,
      orders: this.broker.listOrders().filter(({ isOpen }) => isOpen),
    });

  wasOpen = (from: number, to: number) =>
    this.presence.list(from, to).every((windows) => windows.includes(true));

  /** Whether any window was open for a while, perhaps in another browser. */
  wasShown = (from: number, to: number) =>
    this.presence.list(from, to).some(({ length }) => length > 0);

  /** The user has everything ready, and opens the app. */
  async start(): Promise<void> {
    await this.broker.open?.();
    for (const { symbol, shares, price } of this.plan.held)
      this.broker.changes.receive?.(symbol, shares, price);
    mkdirSync(path.join(this.folder, 'data'), { recursive: true });
    const documents = this.strategies.ids.map(this.strategies.describe);
    writeFileSync(path.join(this.folder, 'data/strategies.json'), JSON.stringify(documents));
    await this.startServer();
    for (const strategy of this.plan.labStrategies) await this.lab.add(strategy);
    await this.openApp();
  }

  async chooseAccount(id: AccountId): Promise<void> {
    await this.accounts[id].open?.();
    this.activeAccounts.change(id, this.clock.now);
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
    this.activeAccounts.change(this.broker === this.ib ? 'ibOther' : 'ib', this.clock.now);
  }

  /** Returns the accounts that have been active. */
  listChosen = () => [...new Set(this.activeAccounts.list(-Infinity, Infinity))];

  startServer = async (): Promise<void> => {
    if (this.server) return;
    this.simulation.prices.clear();
    this.server = await startDayServer(this);
    this.notePresence();
  };

  get environment(): Record<string, string> {
    const { simulation, alpaca, broker } = this;
    return { ...simulation.environment, ...alpaca.environment, ...broker.environment };
  }

  /** Rejects like `fetch` if the broker can't be reached. */
  askBroker = (request: HttpRequest): Promise<HttpReply> =>
    this.travel(() =>
      this.list(DayAlpaca)
        .find((one) => one.isAsked(request))!
        .handle(request),
    );

  connect: Connect = (port, events) =>
    this.list(DayIb)
      .map((one) => one.network.connect(port, events))
      .find(Boolean) ?? null;

  private list = <Broker extends DayBroker>(type: new (...given: never[]) => Broker): Broker[] =>
    Object.values(this.accounts).filter((one): one is Broker => one instanceof type);

  killServer(): void {
    this.server?.kill();
    this.server = null;
    this.notePresence(true);
    this.windows.forEach((window) => window.loseConnection());
  }

  async openWindow(browser = this.browser): Promise<void> {
    this.windows.push(await openDayWindow(`window${(this.windowCount += 1)}`, this, browser));
    this.notePresence();
  }

  closeWindow(window: DayWindow): void {
    window.close();
    this.windows.splice(this.windows.indexOf(window), 1);
    this.notePresence(true);
  }

  async openApp(): Promise<void> {
    await this.startServer();
    if (this.hasWindow()) return;
    for (let count = 0; count < this.plan.windows; count += 1) await this.openWindow();
  }

  closeApp(): void {
    this.killServer();
    [...this.windows].forEach((window) => this.closeWindow(window));
  }

  /** Rejects like `fetch` if there is no server, or if it dies before it has replied. */
  send = async (request: HttpRequest): Promise<HttpReply> => {
    let server: DayServer | null = null;
    const reply = await this.travel(async () => {
      server = this.server;
      return server && server.handle(request);
    });
    if (!reply || server !== this.server) throw new TypeError('Failed to fetch');
    return reply;
  };

  /** A request and its reply each take a moment. */
  private async travel<Reply>(arrive: () => Promise<Reply>): Promise<Reply> {
    const pass = () =>
      new Promise<void>((resolve) => {
        this.clock.after(1 + (this.nextBits() % MAX_DELAY_MS), resolve);
      });
    await pass();
    try {
      return await arrive();
    } finally {
      await pass();
    }
  }

  /** Reads from the server, or posts a body. Time passes until it has answered, which may ask the broker first. */
  ask = async <Reply>(url: string, body?: object): Promise<Reply> => {
    let isAnswered = false;
    const asked = this.call<Reply>(body ? 'POST' : 'GET', url, body);
    const reply = asked.finally(() => (isAnswered = true));
    do await this.clock.wait(STEP_MS);
    while (!isAnswered);
    return reply;
  };

  /** Calls a route of the running server, without the way there. */
  private async call<Reply>(method: string, url: string, content?: object): Promise<Reply> {
    const headers = { 'content-type': 'application/json' };
    const sent = content ? JSON.stringify(content) : '';
    const reply = await this.server!.handle({ method, url, headers, body: sent });
    return JSON.parse(reply!.body) as Reply;
  }

  readExecutionLog(): StrategyExecutionLogEntry[] {
    const file = path.join(this.folder, 'data/strategy_executions.jsonl');
    const lines = existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
    return lines.map((line) => JSON.parse(line) as StrategyExecutionLogEntry);
  }

  /** As the copilot and the user's own tools do. */
  async editStrategy(id: string, edit: Edit): Promise<void> {
    if (!this.server || !this.strategies.edit(id, edit, this.clock.now)) return;
    const method = edit === 'is deleted' ? 'DELETE' : 'PUT';
    await this.call(method, `/api/client-strategies/${id}`, this.strategies.describe(id));
  }

  shutDown(): void {
    this.closeApp();
    rmSync(this.folder, { recursive: true });
    Math.random = realRandom;
  }
}
