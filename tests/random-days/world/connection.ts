/** A client's end of a connection to an outside program. */
export interface Connection {
  send: (data: Buffer) => void;
  close: () => void;
}

export interface ConnectionEvents {
  onData: (data: Buffer) => void;
  /** The other side has closed it. */
  onClose: () => void;
}

/** Returns null where nothing listens. */
export type Connect = (port: number, events: ConnectionEvents) => Connection | null;
