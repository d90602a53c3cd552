/** Quotes, summaries and news in the formats of Yahoo's services. */
import { addDays } from '../../app/shared/calendar-dates';
import { etDateOf } from '../../app/shared/market-time';
import { regularCloseOn, sessionMinutes } from '../../app/shared/trading-calendar';
import { companyOf } from './companies';
import { yahooQuoteTypes, type Instrument } from './instruments';
import type { Market } from './market';
import { roundPrice } from './minute-trades';
import { dateAt } from './price-path';
import { uniform } from './random';

const daySeconds = 86_400;

/**
 * Converts minutes to milliseconds. The close is looked up for the New York date of the opening,
 * so a day with its own closing time gets its own length: 390 minutes between open and close give
 * 23,400,000 ms.
 */
const sessionLengthMs = (opening: number) =>
  (regularCloseOn(etDateOf(opening)!) - sessionMinutes.regularOpen) * 60_000;

/**
 * Derived from the returned object, so a field added to or removed from describeQuote changes this
 * type too.
 */
export type YahooQuote = ReturnType<typeof describeQuote>;

/** Like the real ones, it lacks the sector; an index also lacks volume and market cap. */
export function describeQuote(market: Market, instrument: Instrument, now: number) {
  const { symbol, name, kind, dailyVolume } = instrument;
  const quote = market.quote(instrument, now);
  // The session is missing before the open. That one fact decides below which quote supplies the
  // regular figures and whether pre-market fields are added.
  const { trade, session: open, previousClose: before, changeBase: base } = quote;
  // Before the open, the regular figures are those of the previous day.
  const { session, previousClose, changeBase } = open
    ? { session: open, previousClose: before, changeBase: base }
    : market.quote(instrument, Date.parse(`${dateAt(instrument, now)}T06:00Z`));
  // The assertion relies on the quote taken at 06:00 UTC having a session whenever the current one
  // has none. Without it, this line would throw.
  const { close, high, low, volume } = session!;
  // During regular hours this is the time of the last trade. In the other phases the regular price
  // no longer moves, so its time is the close of the session it belongs to, computed from that
  // session's start.
  const pricedAt =
    trade.phase === 'regular' ? trade.at : session!.startsAt + sessionLengthMs(session!.startsAt);
  const company = companyOf(instrument);
  const today = dateAt(instrument, now);
  // Prices at the start of 365 days, from today back to 364 days ago. They miss the movement
  // within a day, so the session's own high and low are added where the 52-week range is computed.
  const year = Array.from({ length: 365 }, (_, days) =>
    market.pathOf.priceAtStartOf(instrument, addDays(today, -days)),
  );
  // The change is measured from changeBase, while previousClose is only reported: a close of 110
  // on a base of 100 gives 10 and 10%. The pre-market change is relative to the last regular close
  // instead. Spreading false or undefined adds nothing, which leaves out the fields that don't
  // apply.
  return {
    symbol,
    shortName: name,
    longName: name,
    quoteType: yahooQuoteTypes[kind],
    marketState: { pre: 'PRE', regular: 'REGULAR', post: 'POST' }[trade.phase],
    regularMarketPrice: close,
    regularMarketPreviousClose: previousClose,
    regularMarketTime: Math.floor(pricedAt / 1000),
    regularMarketChange: close - changeBase,
    regularMarketChangePercent: (close / changeBase - 1) * 100,
    regularMarketDayHigh: high,
    regularMarketDayLow: low,
    regularMarketVolume: kind === 'index' ? 0 : volume,
    fiftyTwoWeekHigh: roundPrice(Math.max(high, ...year)),
    fiftyTwoWeekLow: roundPrice(Math.min(low, ...year)),
    ...(kind !== 'index' && { averageDailyVolume3Month: Math.round(dailyVolume * 0.9) }),
    ...(company && { marketCap: Math.round(company.shares * close) }),
    ...(!open && {
      preMarketPrice: trade.price,
      preMarketChangePercent: (trade.price / close - 1) * 100,
    }),
  };
}

/** The modules of a summary, without those that don't apply. */
export function describeSummary(
  instrument: Instrument,
  price: number,
  now: number,
): Record<string, object> {
  const { split } = instrument;
  const company = companyOf(instrument);
  // From here on a company is certain. Without one, a fund still has its yield, and other kinds
  // get an empty object rather than null.
  if (!company) return instrument.kind === 'fund' ? { summaryDetail: { yield: 0.011 } } : {};
  const { shares, revenue, netMargin, growth, dividendYield, equity, sector, industry } = company;
  const marketCap = Math.round(shares * price);
  // Market value divided by a year's profit: a value of 3,000 with revenue of 100 and a margin of
  // 0.25 gives 120. The currency factor below is not applied to this ratio.
  const trailingPE = marketCap / (revenue * netMargin);
  const isReportedAbroad = instrument.symbol === 'TSM';
  // Yahoo divides dollars by the currency of the financial reports.
  const reportedPerDollar = isReportedAbroad ? 32 : 1;
  // Rounds to whole dollars. At a price of 100 and growth of 0.2, the mean target is 100 × 1.14 =
  // 114, and the factor then moves it up or down.
  const target = (factor: number) => Math.round(price * (1.04 + growth / 2) * factor);
  // Taken from the instrument's seed rather than from the time. A draw from 0 up to but excluding
  // 1 gives 8 to 21 analysts.
  const buy = 8 + Math.floor(14 * uniform(instrument.seed, 16));
  const firms = ['Harbor Securities', 'Northfield Capital', 'Lindell & Co.', 'Summit Research'];
  // The analyst figures must agree with the trend below: 16 is 6 + 9 + 1, the analysts other than
  // "buy", and the mean weights the ratings from 1 for a strong buy to 4 for a sell. With 8 buys
  // it is 53 / 24, about 2.2. In the history, the lists are matched to the firms by index, so a
  // new firm needs an entry in each. The last firm starts its coverage and therefore has no
  // earlier grade or target.
  return {
    assetProfile: { sector, industry },
    summaryDetail: {
      marketCap,
      trailingPE,
      forwardPE: trailingPE / (1 + growth),
      currency: 'USD',
      priceToSalesTrailing12Months: marketCap / (revenue * reportedPerDollar),
      beta: Math.round(instrument.dailyDeviation * 7000) / 100,
      ...(dividendYield > 0 && { dividendYield }),
    },
    defaultKeyStatistics: {
      priceToBook: marketCap / (equity * reportedPerDollar),
      sharesOutstanding: shares,
      ...(split && {
        lastSplitFactor: `${split.ratio}:1`,
        lastSplitDate: Date.parse(split.date) / 1000,
      }),
    },
    financialData: {
      financialCurrency: isReportedAbroad ? 'TWD' : 'USD',
      currentPrice: price,
      targetMeanPrice: target(1),
      targetMedianPrice: target(1.01),
      targetHighPrice: target(1.25),
      targetLowPrice: target(0.75),
      numberOfAnalystOpinions: buy + 16,
      recommendationMean: (6 + 2 * buy + 27 + 4) / (buy + 16),
      recommendationKey: 'buy',
    },
    recommendationTrend: {
      trend: [{ period: '0m', strongBuy: 6, buy, hold: 9, sell: 1, strongSell: 0 }],
    },
    upgradeDowngradeHistory: {
      history: firms.map((firm, index) => ({
        epochGradeDate: Math.floor(now / 1000) - (3 + 9 * index) * daySeconds,
        firm,
        action: ['main', 'up', 'down', 'init'][index],
        toGrade: ['Buy', 'Overweight', 'Hold', 'Buy'][index],
        fromGrade: ['Buy', 'Neutral', 'Buy', ''][index],
        currentPriceTarget: target(1.1 - index / 20),
        priorPriceTarget: index === 3 ? 0 : target(1.03),
      })),
    },
  };
}

export function describeNews({ symbol, name }: Instrument, now: number) {
  const titles = [
    `What moved ${name} (${symbol}) today`,
    `Analysts revisit their targets for ${symbol}`,
    `${name}: three things to watch next quarter`,
  ];
  // Times are in seconds and relative to now: 1, 6 and 11 hours ago. The ids depend only on symbol
  // and position, so they stay the same between requests. The symbol is encoded because it becomes
  // part of a path.
  return titles.map((title, index) => ({
    uuid: `${symbol}-${index}`,
    title,
    publisher: 'Demo Wire',
    link: `https://news.example/${encodeURIComponent(symbol)}/${index}`,
    providerPublishTime: Math.floor(now / 1000) - (1 + 5 * index) * 3600,
    type: 'STORY',
    relatedTickers: [symbol],
  }));
}
