import type { DailyBriefingLatestReply } from '../../../shared/daily-briefings';
import type {
  DirectionPredictionReply,
  DirectionPredictionRequest,
} from '../../../shared/direction-predictions';
import type { IbFundamentalsReply } from '../../../shared/ib-fundamentals';
import type { Language } from '../../../shared/languages';
import type { NewsCatalystReply, NewsCatalystRequest } from '../../../shared/news-catalysts';
import type { ResearchSnapshot } from '../../../shared/research-snapshots';
import type { TradeAssistantReply, TradeAssistantRequest } from '../../../shared/trade-assistant';
import { apiHttp, apiHttpNoAuth } from './api-http';
import { logged } from './logged';

interface FetchOptions {
  /** Bypasses the server's cache. */
  forceRefresh?: boolean;
}

export function getResearchSnapshot(
  symbol: string,
  { forceRefresh = false }: FetchOptions = {},
): Promise<ResearchSnapshot> {
  return logged(
    'Error fetching stock research snapshot:',
    apiHttp.get(`/api/research/${encodeURIComponent(symbol)}/snapshot`, {
      query: { forceRefresh },
    }),
  );
}

export function fetchResearchFundamentals(
  symbol: string,
  { forceRefresh = false }: FetchOptions = {},
): Promise<IbFundamentalsReply> {
  return apiHttp.get(`/api/ai/research-fundamentals/${encodeURIComponent(symbol)}`, {
    query: { forceRefresh },
    timeoutMs: 45_000,
  });
}

export function fetchLatestDailyBriefing(language: Language): Promise<DailyBriefingLatestReply> {
  return apiHttp.get('/api/ai/daily-briefing/latest', { query: { language } });
}

export function generateAiTradeAssistant(
  request: TradeAssistantRequest,
): Promise<TradeAssistantReply> {
  return logged(
    'Error generating AI trade assistant response:',
    apiHttpNoAuth.post('/api/ai/trade-assistant', request),
  );
}

export function generateAiSymbolOverview(
  request: TradeAssistantRequest,
): Promise<TradeAssistantReply> {
  return logged(
    'Error generating AI symbol overview:',
    apiHttpNoAuth.post('/api/ai/symbol-overview', request),
  );
}

export function generateAiDirectionPrediction(
  request: DirectionPredictionRequest,
): Promise<DirectionPredictionReply> {
  return logged(
    'Error generating AI direction prediction:',
    apiHttp.post('/api/ai/direction-prediction', request),
  );
}

export function fetchAiNewsCatalyst(request: NewsCatalystRequest): Promise<NewsCatalystReply> {
  return logged(
    'Error fetching AI news/catalyst bundle:',
    apiHttp.post('/api/ai/news-catalyst', request),
  );
}
