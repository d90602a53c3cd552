import { readRecord } from '../../../shared/value-readers';

/** The fields of the workspace context that the dialog uses. The agent gets the whole context. */
export interface AnalysisContext {
  selectedSymbol: string | null;
  chart: {
    barSize: string;
    chartType: string;
    lastRealtimeUpdate: string | null;
    latestBar: { date: string } | null;
  };
  marketData: {
    lastRealtimeUpdate: string | null;
    selectedSymbolProvider: string | null;
    selectedSymbolMode: string | null;
    selectedSymbolDelay: number | null;
  };
  portfolio: object | null;
}

/**
 * The part of the context that must be unchanged for a cached analysis to be reused. It excludes
 * bars and prices.
 */
export function buildAnalysisContextSignature(
  { selectedSymbol, chart, marketData, portfolio }: AnalysisContext,
  marketSession: string | null,
): string {
  const account = readRecord(portfolio);
  const readName = (value: unknown) => (typeof value === 'string' && value.trim() ? value : null);
  return JSON.stringify({
    selectedSymbol,
    chartBarSize: chart.barSize,
    chartType: chart.chartType,
    marketSession,
    marketDataProvider: marketData.selectedSymbolProvider,
    marketDataMode: marketData.selectedSymbolMode,
    marketDataDelay: marketData.selectedSymbolDelay,
    broker: readName(account['broker']),
    brokerLabel: readName(account['brokerLabel']),
    tradingMode: readName(account['tradingMode']),
    paper: typeof account['paper'] === 'boolean' ? account['paper'] : null,
  });
}

export function latestBarTimestampOf({ chart, marketData }: AnalysisContext): string | null {
  return chart.latestBar?.date ?? chart.lastRealtimeUpdate ?? marketData.lastRealtimeUpdate;
}
