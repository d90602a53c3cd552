import type { IbConnectionState } from '../../../ib-connection';
import {
  type IbServiceFailure,
  type SendIbServiceCommand,
  describeIbConnection,
  readIbOrderTimeoutSeconds,
} from '../../../ib-connection';
import type {
  AccountReply,
  BrokerActionResult,
  BrokerHealth,
  BrokerMeta,
  BrokerSubmitResult,
  DailyTradesReply,
  OrderId,
} from '../../../shared/broker-records';
import { AppError, InvalidInputError } from '../../../shared/errors';
import type { TradingMode } from '../../../shared/onboarding';
import type { ManualOrderPayload } from '../../../shared/manual-orders';
import { readBrokerMeta } from '../../broker-meta';
import type { BrokerAccount, BrokerConfig, BrokerProvider, OrderChange } from '../../types';

/** Added to the service's own order timeout, to leave time for its response. */
const MARGIN_MS = 5_000;
const MIN_ORDER_TIMEOUT_MS = 20_000;
/** A change may take several confirmed steps: exits, entry, and undoing them after a refusal. */
const MODIFY_TIMEOUT_MS = 35_000;

/** The first letter of the account number shows paper or live more reliably than the port. */
const modeByAccountLetter: Record<string, TradingMode> = { D: 'paper', U: 'live' };

export interface IbAccess extends Pick<IbConnectionState, 'getStatus' | 'markResult'> {
  sendIBServiceCommand: SendIbServiceCommand;
}

/** Accepts only an integer: another broker's order id may start with the digits of an IB id. */
function readOrderId(orderId: OrderId): number {
  if (!/^-?\d+$/.test(String(orderId).trim())) throw new InvalidInputError('Invalid IB order ID.');
  return Number(orderId);
}

function toOrderError({ error, code, values, outcome }: IbServiceFailure): AppError {
  const message = { text: error || 'Order router reported failure.', code, values };
  return new AppError(message, { outcome });
}

/** The user's account at Interactive Brokers, through IB Gateway or TWS. */
export class IBBrokerProvider implements BrokerProvider {
  readonly id = 'ib';
  readonly label = 'Interactive Brokers';
  /** The trading mode detected last, and the connection on which it was detected. */
  private account: { mode: TradingMode | undefined; connection: string } | null = null;

  constructor(private readonly ib: IbAccess) {}

  /** Stores the trading mode that a connection test detected with the current settings. */
  noteTradingMode(mode: TradingMode): void {
    this.account = { mode, connection: describeIbConnection() };
  }

  private readMeta(config: BrokerConfig): BrokerMeta {
    const meta = readBrokerMeta(this.id, config);
    const mode = this.account?.connection === describeIbConnection() && this.account.mode;
    return mode ? { ...meta, tradingMode: mode, paper: mode === 'paper' } : meta;
  }

  health(config: BrokerConfig): BrokerHealth {
    const { missingCredentials } = config.ib;
    const configured = missingCredentials.length === 0;
    const { available: operational, status, error, errorText, errorAt } = this.ib.getStatus();
    return {
      id: this.id,
      label: this.label,
      configured,
      available: configured,
      operational,
      missingCredentials,
      status: configured ? status : 'missing_credentials',
      error: configured ? error : 'IB_PORT is required for broker/account APIs.',
      errorText: configured ? errorText : undefined,
      errorAt,
      ...this.readMeta(config),
      active: config.activeBroker === this.id,
    };
  }

  private noteAccount(accountId: string | null, connection: string): void {
    const letter = (accountId ?? '').charAt(0).toUpperCase();
    this.account = { mode: modeByAccountLetter[letter], connection };
  }

  async openAccount(config: BrokerConfig): Promise<BrokerAccount> {
    const connection = describeIbConnection();
    const answer = await this.ib.sendIBServiceCommand('get_account');
    if (answer.success) this.noteAccount(answer.accountId, connection);
    return {
      broker: this.id,
      accountKey: answer.success ? answer.accountId : null,
      read: async () => {
        const trades = await this.getDailyTrades(config);
        return { trades, account: await this.getPositions(config) };
      },
      submitOrder: (payload) => this.submitOrder(payload, config),
      cancelOrder: (orderId) => this.cancelOrder(orderId, config),
      modifyOrder: (orderId, change) => this.modifyOrder(orderId, change, config),
    };
  }

  private async getPositions(config: BrokerConfig): Promise<AccountReply> {
    const connection = describeIbConnection();
    const answer = await this.ib.sendIBServiceCommand('get_positions');
    this.ib.markResult(answer, { connectionErrorOnly: true });
    if (answer.success) this.noteAccount(answer.accountId, connection);
    return { ...answer, ...this.readMeta(config) };
  }

  private async getDailyTrades(config: BrokerConfig): Promise<DailyTradesReply> {
    const answer = await this.ib.sendIBServiceCommand('get_daily_trades');
    this.ib.markResult(answer);
    return { ...answer, ...this.readMeta(config) };
  }

  private async submitOrder(
    payload: ManualOrderPayload,
    config: BrokerConfig,
  ): Promise<BrokerSubmitResult> {
    const timeout = readIbOrderTimeoutSeconds();
    const limitMs = Math.max(timeout * 1000 + MARGIN_MS, MIN_ORDER_TIMEOUT_MS);
    const parameters = { payload, timeout };
    const answer = await this.ib.sendIBServiceCommand('submit_manual_order', parameters, limitMs);
    if (!answer.success) throw toOrderError(answer);
    return { ...answer, ...this.readMeta(config) };
  }

  private async cancelOrder(orderId: OrderId, config: BrokerConfig): Promise<BrokerActionResult> {
    const answer = await this.ib.sendIBServiceCommand('cancel_order', {
      orderId: readOrderId(orderId),
    });
    this.ib.markResult(answer, { connectionErrorOnly: true });
    if (!answer.success) throw toOrderError(answer);
    return { ...answer, ...this.readMeta(config) };
  }

  private async modifyOrder(
    orderId: OrderId,
    { price, quantity }: OrderChange,
    config: BrokerConfig,
  ): Promise<BrokerActionResult> {
    const parameters = { orderId: readOrderId(orderId), price, quantity };
    const answer = await this.ib.sendIBServiceCommand(
      'modify_order',
      parameters,
      MODIFY_TIMEOUT_MS,
    );
    this.ib.markResult(answer, { connectionErrorOnly: true });
    if (!answer.success) throw toOrderError(answer);
    return { ...answer, ...this.readMeta(config) };
  }
}
