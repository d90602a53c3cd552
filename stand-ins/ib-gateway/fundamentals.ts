import type { Session } from './session';

/**
 * IB has discontinued these reports: ordinary accounts get an error, and newer Gateways never
 * reply.
 */
export type FundamentalsMode = 'refuse' | 'silent' | 'report';

export function answerFundamentals(
  session: Session,
  mode: FundamentalsMode,
  reqId: string,
  price: number,
): void {
  if (mode === 'refuse') {
    session.send('error', { reqId, code: 10358, message: 'Fundamentals data is not allowed.' });
  }
  if (mode !== 'report') return;
  // A billion shares. The market cap is in millions; -99999.99 marks a missing value.
  const ratios = {
    NPRICE: price,
    MKTCAP: price * 1000,
    PEEXCLXOR: 25,
    PRICE2BK: -99999.99,
    TTMDIVSHR: price / 100,
  };
  const forecasts = { ConsRecom: 1.4, TargetPrice: price * 1.2 };
  const list = (figures: object, write: (value: string) => string) =>
    Object.entries(figures)
      .map(([name, value]) => `<Ratio FieldName="${name}">${write(String(value))}</Ratio>`)
      .join('');
  const report = `<ReportSnapshot>
    <CoGeneralInfo><SharesOut>1000000000</SharesOut></CoGeneralInfo>
    <Ratios><Group>${list(ratios, String)}</Group></Ratios>
    <ForecastData>${list(forecasts, (value) => `<Value>${value}</Value>`)}</ForecastData>
  </ReportSnapshot>`;
  session.send('fundamentals', { reqId, report });
}
