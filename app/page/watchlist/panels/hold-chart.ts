/** Between the notices and the chart, in pixels. */
const GAP = 12;

interface MainColumnParts {
  briefing: HTMLElement;
  /** They stick to the column's top, over whatever is scrolled there. */
  notices: HTMLElement;
  chart: HTMLElement;
}

/**
 * Keeps the chart in place when something opens by itself above it, such as a broker's notice, by
 * scrolling the column along. What the user opens may push the chart down, and so may a briefing
 * while they wait for it. Returns the cleanup function.
 */
export function holdChart(column: HTMLElement, { briefing, notices, chart }: MainColumnParts) {
  let chartTop = chart.offsetTop;
  /**
   * The user's last click above the chart; null once they press or scroll anything else. A briefing
   * that was left open may also appear when the screen opens.
   */
  let click: { part: EventTarget; scrollTop: number } | null = { part: briefing, scrollTop: 0 };

  /** Brings the chart's toolbar out from under a notice, unless it was scrolled away before. */
  function uncoverChart() {
    const { height, bottom } = notices.getBoundingClientRect();
    const covered = bottom - chart.getBoundingClientRect().top;
    if (covered > -GAP && covered < height) column.scrollTop -= covered + GAP;
  }
  function onResize(resized: ResizeObserverEntry[]) {
    const growth = chart.offsetTop - chartTop;
    chartTop += growth;
    if (growth <= 0) return;
    if (click && resized.every(({ target }) => target === click?.part)) {
      column.scrollTop = click.scrollTop;
      return;
    }
    // Elsewhere the browser's own scroll anchoring does this, but not at the very top.
    if (column.scrollTop === 0) column.scrollTop = growth;
    uncoverChart();
  }

  const observer = new ResizeObserver(onResize);
  const listeners = new AbortController();
  const options = { capture: true, passive: true, signal: listeners.signal };
  for (const type of ['pointerdown', 'keydown', 'wheel']) {
    window.addEventListener(type, () => (click = null), options);
  }
  for (const part of [briefing, notices]) {
    observer.observe(part);
    part.addEventListener('click', () => (click = { part, scrollTop: column.scrollTop }), options);
  }
  return () => {
    observer.disconnect();
    listeners.abort();
  };
}
