/*
 * Puts together the detail window of the selected row: the chart and the AI Read on one side, the
 * figures and news on the other. Opening it starts the hooks for the extended details, the
 * intraday bars and the AI Read. The bars feed both the chart and the AI Read's context, and the
 * finished analysis returns to the chart as level lines. Closing clears the selected symbol in the
 * store.
 */
import { useMemo } from 'react';
import { LiveCandleChart } from '../../../charts';
import { detectTextDirection } from '../../../foundation/i18n';
import { Dialog, EmptyState, Panel, Spinner } from '../../../foundation/ui';
import { AiReadPanel } from '../ai-read/ai-read-panel';
import { useAiRead } from '../ai-read/ai-reads';
import { scannerIntradayBarSize } from '../config';
import { Notices } from '../notices';
import type { ScannerStore } from '../scanner-store';
import { useScannerStrings } from '../strings';
import type { ScanResult } from '../types';
import { DetailFigures } from './detail-figures';
import { DetailHeader } from './detail-header';
import { DetailNews } from './detail-news';
import { buildAnalysisLevelLines } from './level-lines';
import { useIntradayBars, useScanDetail } from './use-detail-data';

/**
 * Used for the chart and for the box around it, so the panel keeps its height when the empty
 * message takes the chart's place.
 */
const CHART_HEIGHT_PX = 440;

/** All details of one row. Needs a `key` by symbol, so that no bars carry over. */
export function ScanResultDetail({ store, result }: { store: ScannerStore; result: ScanResult }) {
  const strings = useScannerStrings();
  // Only the loading and error states are read from this. The figures and news below come from
  // `result`, so extended data has to arrive through that prop.
  const detail = useScanDetail(store, result);
  const { bars, status } = useIntradayBars(result.symbol);
  // Needs the bars from the line above, since a run sends them along with the row.
  const ai = useAiRead(result, bars);
  // Keeps the same array until the analysis changes, so other renders don't hand the chart a new
  // list of lines.
  const levels = useMemo(
    () => (ai.analysis ? buildAnalysisLevelLines(ai.analysis) : []),
    [ai.analysis],
  );

  // The chart stays while bars are loading and whenever there are some, even if the status is
  // `failed`. The empty message therefore needs a finished request without bars, and its text
  // tells a failure from a lack of data.
  return (
    <Dialog
      width="window"
      title={result.symbol}
      heading={<DetailHeader store={store} row={result} />}
      closeLabel={strings.close}
      onClose={() => store.set({ selectedSymbol: null })}
    >
      <div className="grid items-start gap-4 md:grid-cols-[minmax(0,1fr)_21rem]">
        <div className="flex flex-col gap-4">
          <Panel
            flush
            title={strings.intraday}
            note={strings.fiveMinuteBars}
            actions={
              levels.length > 0 && (
                <span className="px-2 text-sm text-violet">
                  {levels.length} {strings.aiLevels}
                </span>
              )
            }
          >
            <div className="grid" style={{ height: CHART_HEIGHT_PX }}>
              {status === 'loading' || bars.length > 0 ? (
                <LiveCandleChart
                  data={bars}
                  symbol={result.symbol}
                  loading={status === 'loading'}
                  barSize={scannerIntradayBarSize}
                  height={CHART_HEIGHT_PX}
                  levelLines={levels}
                />
              ) : (
                <EmptyState title={status === 'failed' ? strings.barsFailed : strings.noBars} />
              )}
            </div>
          </Panel>
          <AiReadPanel {...ai} />
        </div>
        <div className="flex flex-col gap-3">
          {detail.loading && <Spinner label={strings.loadingExtended} className="text-sm" />}
          {detail.error && (
            <p role="alert" dir={detectTextDirection(detail.error)} className="text-sm text-loss">
              {detail.error}
            </p>
          )}
          <DetailFigures row={result} />
          <DetailNews news={result.news ?? []} loading={detail.loading} />
        </div>
      </div>
      <div className="*:m-4">
        <Notices store={store} />
      </div>
    </Dialog>
  );
}
