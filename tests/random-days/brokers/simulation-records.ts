/*
 * Keeps the simulation's account and its history in memory, and turns their executions into the
 * fills that the judge reads. The account is saved as JSON and parsed anew on each read, so later
 * changes to the saved object don't reach it.
 */
import type { ServerOptions } from '../server/program';
import type { Fill } from '../judge/ledger';

type Stores = NonNullable<ServerOptions['simulationStores']>;
type Account = Parameters<Stores['saveAccount']>[0];
type History = Parameters<Stores['appendHistory']>[0];

/** The stored account of the simulation, which outlasts the server. Stored as text, like its file. */
export class SimulationRecords implements Stores {
  private text = 'null';
  private readonly history: History[] = [];

  loadAccount = async (): Promise<Account | null> => this.read();

  saveAccount = async (account: Account): Promise<void> => {
    this.text = JSON.stringify(account);
  };

  appendHistory = async (history: History): Promise<void> => void this.history.push(history);

  readHistoryFills = async () => this.history.flatMap(({ executions }) => executions);

  saveFills = async (): Promise<void> => undefined;

  queryFills = async () => ({ success: true as const });

  read(): Account | null {
    return JSON.parse(this.text) as Account | null;
  }

  listFills(): Fill[] {
    // History comes first, then the current account, and nothing removes duplicates. An account
    // that was never saved reads as null and adds no fills.
    const fills = [...this.history, this.read()].flatMap((part) => part?.executions ?? []);
    return fills.map((one) => ({
      symbol: one.symbol,
      side: one.action === 'BUY' ? 'buy' : 'sell',
      quantity: one.quantity,
      price: one.price,
      time: Date.parse(one.execTime),
      orderId: String(one.orderId),
      orderRef: one.orderRef,
    }));
  }
}
