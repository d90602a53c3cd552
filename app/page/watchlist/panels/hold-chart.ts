/** Between the notices and the chart, in pixels. */
const GAP = 12;

interface MainColumnParts {
  briefing: HTMLElement;
  /** They stick to the column's top, over whatever is scrolled there. */
  notices: HTMLElement;
  chart: HTMLElement;
}

/**
 * Keeps the chart in place when something opens by itself above it, such as a finished briefing or
 * a broker's notice, by scrolling the column along. What the user opens may push the chart down.
 * Returns the cleanup function.
 */
export function holdChart(column: HTMLElement, { briefing, notices, chart }: MainColumnParts) {
  const above = [briefing, notices];
  let chartTop = chart.offsetTop;
  let scrollAtPress: number | null = null;

  /** Brings the chart's toolbar out from under a notice, unless it was scrolled away before. */
  function uncoverChart() {
    const { height, bottom } = notices.getBoundingClientRect();
    const covered = bottom - chart.getBoundingClientRect().top;
    if (covered > 0 && covered < height) column.scrollTop -= covered + GAP;
  }
  function onResize() {
    const growth = chart.offsetTop - chartTop;
    chartTop += growth;
    if (growth <= 0) return;
    if (scrollAtPress !== null) {
      column.scrollTop = scrollAtPress;
      return;
    }
    // Elsewhere the browser's own scroll anchoring does this, but not at the very top.
    if (column.scrollTop === 0) column.scrollTop = growth;
    uncoverChart();
  }
  function onClick() {
    scrollAtPress = column.scrollTop;
    // Reset after the frame that shows what was opened.
    requestAnimationFrame(() => setTimeout(() => (scrollAtPress = null)));
  }

  const observer = new ResizeObserver(onResize);
  for (const element of above) {
    observer.observe(element);
    element.addEventListener('click', onClick, { capture: true });
  }
  return () => {
    observer.disconnect();
    for (const element of above) {
      element.removeEventListener('click', onClick, { capture: true });
    }
  };
}
