/** The reply of GET `/api/ib-status`. Times are ISO 8601 UTC. */
export interface IbStatusReply {
  success: true;
  ibApi: {
    connected: boolean;
    status: string;
    error: string | null;
    errorAt: string | null;
  };
  marketData: {
    provider: 'ib';
    connected: boolean;
    status: string;
    routed: 'eligible' | 'skipped';
    error: string | null;
    errorAt: string | null;
  };
  timestamp: string;
}

/** The reply of POST `/api/ib-connection/reconnect`. */
export interface IbReconnectReply {
  success: true;
  message: string;
  timestamp: string;
}
