import * as brokerApi from './broker-api';
import * as marketDataApi from './market-data-api';
import * as newsApi from './news-api';
import * as performanceApi from './performance-api';
import * as researchApi from './research-api';
import { getIBStatus } from './server-api';

/** The API calls of the trading screens. */
export const tradingApi = {
  ...brokerApi,
  ...marketDataApi,
  ...newsApi,
  ...performanceApi,
  ...researchApi,
  getIBStatus,
};
