/** Returns the reference that identifies a strategy's order among the broker's orders and fills. */
export function makeOrderRef(executionKey: string): string {
  return `strategy:${executionKey}`;
}

export function isOrderOf(strategyId: string, orderRef: string | null): boolean {
  return orderRef?.startsWith(makeOrderRef(`${strategyId}:`)) ?? false;
}
