/**
 * Keeps the chart in place when something opens by itself above it, such as a finished briefing or
 * a broker's notice, by scrolling the column along. What the user opens may push the chart down.
 * Returns the cleanup function.
 */
export function holdChart(column: HTMLElement, above: HTMLElement[], chart: HTMLElement) {
  let chartTop = chart.offsetTop;
  let scrollAtPress: number | null = null;

  function onResize() {
    const growth = chart.offsetTop - chartTop;
    chartTop += growth;
    if (growth <= 0) return;
    if (scrollAtPress !== null) column.scrollTop = scrollAtPress;
    // Elsewhere the browser's own scroll anchoring does this, but not at the very top.
    else if (column.scrollTop === 0) column.scrollTop = growth;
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
