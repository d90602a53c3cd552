/** While it is closed, it holds back what should pass. Once open, all of it passes in order. */
export class Gate {
  private held: (() => void)[] | null = null;

  pass(action: () => void): void {
    if (this.held) this.held.push(action);
    else action();
  }

  close(isClosed: boolean): void {
    const held = this.held ?? [];
    this.held = isClosed ? held : null;
    if (!isClosed) held.forEach((action) => action());
  }
}
