export { apiHttp, apiHttpNoAuth, authenticatedFetch } from './api-http';
export { apiOrigin } from './api-origin';
export { createApiSocket, type ApiSocket } from './api-socket';
export { cachedRequest, type RequestTable } from './cached-request';
export { ApiRequestError, type RequestOptions } from './http-client';
export { setApiTokenProvider } from './token';
