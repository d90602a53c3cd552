/** What something was at each time of the day. */
export class Timeline<Value> {
  private readonly changes: { since: number; value: Value }[] = [];

  change(value: Value, since: number): void {
    this.changes.push({ since, value });
  }

  get latest(): Value | undefined {
    return this.changes.at(-1)?.value;
  }

  /** Returns what it was at any time of the period, latest first. */
  list(from: number, to: number): Value[] {
    const isOver = (index: number) => (this.changes[index + 1]?.since ?? Infinity) < from;
    return this.changes
      .filter(({ since }, index) => since <= to && !isOver(index))
      .map(({ value }) => value)
      .toReversed();
  }
}
