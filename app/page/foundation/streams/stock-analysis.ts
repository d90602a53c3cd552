/*
 * Requests the analysis of a stock as a streamed answer. `followAnswer` sends the request and
 * reads the events, and the stream description here tells it how to build the error and the
 * result. Progress events reach the caller through `onEvent` before the promise settles.
 */
import type {
  StockAnalysisRequest,
  StockAnalysisResult,
  StockAnalysisStreamEvent,
} from '../../../shared/stock-analysis';
import { AppError } from '../../../shared/errors';
import { extractServerErrorText } from '../api/error-texts';
import { followAnswer, type AnswerStream } from './answer-stream';

type FailureEvent = Extract<StockAnalysisStreamEvent, { type: 'error' }>;

/**
 * Ends the stream when an error event arrives. The text, code and values go to `AppError`, while
 * the retry time and provider are kept here.
 */
export class StockAnalysisStreamError extends AppError {
  override name = 'StockAnalysisStreamError';
  /** ISO 8601: when the provider can be retried. */
  readonly retryAt: FailureEvent['retryAt'];
  readonly provider: FailureEvent['provider'];

  constructor({ message, code, values, retryAt, provider }: FailureEvent) {
    const text = extractServerErrorText(message, 'Stock analysis stream failed');
    super({ text, code, values });
    this.retryAt = retryAt;
    this.provider = provider;
  }
}

const analysisStream: AnswerStream<StockAnalysisStreamEvent, StockAnalysisResult> = {
  path: '/api/watchlist-copilot/analyze-stock',
  title: 'Stock analysis',
  createError: (event) => new StockAnalysisStreamError(event),
  // A final event without an analysis counts as no result and goes to `onEvent`. A missing or
  // empty `generatedAt` becomes the time of receipt.
  readResult: ({ type: _type, ...result }) =>
    result.analysis
      ? { ...result, success: true, generatedAt: result.generatedAt || new Date().toISOString() }
      : null,
};

/** Null when the stream ended without an analysis. */
export function streamStockAnalysis(
  request: StockAnalysisRequest,
  onEvent: (event: StockAnalysisStreamEvent) => void,
  signal?: AbortSignal,
): Promise<StockAnalysisResult | null> {
  return followAnswer(analysisStream, { request, onEvent, signal });
}
