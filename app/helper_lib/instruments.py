"""Tells where Interactive Brokers' contracts are listed."""

_US_EXCHANGES = set(
    "NASDAQ ISLAND NYSE AMEX ARCA BATS CBOE CHX IEX LTSE MEMX NYSENAT PSX TXSE PINK OTCBB"
    " OTCLNKECN VALUE".split()
)


def is_us_exchange(code: str) -> bool:
    """Accepts the primary exchange of a share, sometimes with its tier: `NASDAQ.NMS`."""
    return code.upper().partition(".")[0] in _US_EXCHANGES
