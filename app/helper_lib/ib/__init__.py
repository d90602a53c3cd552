"""A client of the IB API: it implements the socket protocol of IB Gateway and TWS.

    async with IbClient('127.0.0.1', 7497, client_id=7) as ib:
        bars = await ib.historical_bars(stock('AAPL'), '1 D', '1 min')

`connect_with_free_id` opens a connection whose id doesn't matter, `IbSession` keeps one alive.
Failures are `IbError` with the Gateway's text and code. Rate limits are handled internally.
"""

from .client import IbClient, connect_with_free_id, stock
from .errors import IbError, IbNotConnected
from .session import IbSession
