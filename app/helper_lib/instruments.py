"""Tells the contracts of Interactive Brokers apart."""

import re

_US_EXCHANGES = set(
    "NASDAQ ISLAND NYSE AMEX ARCA BATS CBOE CHX IEX LTSE MEMX NYSENAT PSX TXSE PINK OTCBB"
    " OTCLNKECN VALUE".split()
)


def is_us_exchange(code: str) -> bool:
    """Accepts the primary exchange of a share, sometimes with its tier: `NASDAQ.NMS`."""
    return code.upper().partition(".")[0] in _US_EXCHANGES


def trade_symbol(name: str, exchange: str) -> str:
    """Returns the symbol under which trades are reported. `exchange` is that of a share, if known.

    `BRK B` becomes `BRK.B`, a share in London `VOD (LSE)`; options keep their code.
    """
    symbol = re.sub(r"^(\w+) (\w)$", r"\1.\2", " ".join(name.upper().split()))
    return symbol if not exchange or is_us_exchange(exchange) else f"{symbol} ({exchange})"
