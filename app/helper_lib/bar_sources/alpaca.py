"""Bars from Alpaca's market-data API. The server supplies the keys, URL and feed."""

from __future__ import annotations

from datetime import date, datetime, timedelta
from typing import Dict, List, Mapping, Optional
from urllib.parse import quote

from ..bars import Bar, day_stamp, make_bar
from ..eastern_time import DAY_SECONDS, eastern_date, eastern_instant, iso_time
from . import BarSource, SourceError, Wanted
from .web import ask

DEFAULT_BASE = "https://data.alpaca.markets"
# Alpaca aligns bars to the full hour but the market opens at 9:30, so intraday sizes stop at 30
# minutes.
TIMEFRAMES = {
    86_400: "1Day", 1800: "30Min", 900: "15Min", 600: "10Min",
    300: "5Min", 180: "3Min", 120: "2Min", 60: "1Min",
}  # fmt: skip
MAX_BARS = 10_000


class AlpacaSource(BarSource):
    label = "Alpaca"
    only_trades = True
    sizes = TIMEFRAMES

    def __init__(self, settings: Mapping[str, str]) -> None:
        def setting(name: str, default: str = "") -> str:
            return settings.get(f"ALPACA_MARKET_DATA_{name}") or default

        self._base = setting("BASE_URL", DEFAULT_BASE).rstrip("/")
        self._keys = {
            "APCA-API-KEY-ID": setting("API_KEY_ID"),
            "APCA-API-SECRET-KEY": setting("API_SECRET_KEY"),
        }
        self._feed = setting("FEED", "iex")
        self._adjustment = setting("ADJUSTMENT", "split")
        self.cache_name = f"alpaca {self._feed} {self._adjustment}"

    def days_at_once(self, wanted: Wanted) -> int:
        """About one page of bars, so that a failure midway loses little."""
        return max(1, MAX_BARS * wanted.seconds // DAY_SECONDS)

    def fetch(self, wanted: Wanted, first: date, last: date) -> List[Bar]:
        if wanted.around_the_clock:
            raise SourceError(f"{self.label} serves stocks and funds here, not {wanted.symbol}.")
        symbol = wanted.symbol.replace("-", ".")  # a share class: BRK.B
        address = f"{self._base}/v2/stocks/{quote(symbol, safe='')}/bars"
        query = {
            "timeframe": TIMEFRAMES[wanted.seconds],
            "start": iso_time(eastern_instant(first)),
            # The end is inclusive.
            "end": iso_time(eastern_instant(last + timedelta(days=1)) - 1),
            "limit": MAX_BARS,
            "adjustment": self._adjustment,
            "feed": self._feed,
        }
        bars: List[Bar] = []
        while True:
            page = ask(self.label, address, query, self._keys, self._describe)
            try:
                found = (self._read(record, wanted) for record in page["bars"] or [])  # type: ignore
                bars.extend(bar for bar in found if bar)
                following = page.get("next_page_token")
                if following and following == query.get("page_token"):
                    raise ValueError("the same page again")
            except (LookupError, TypeError, ValueError, AttributeError):
                raise SourceError(f"{self.label} sent an answer that can't be read.") from None
            if not following:
                return bars
            query["page_token"] = str(following)

    def _describe(self, answer: Dict[str, object]) -> Optional[str]:
        message = str(answer.get("message") or "")
        for key in filter(None, self._keys.values()):
            message = message.replace(key, "***")
        return message or None

    def _read(self, record: Dict[str, object], wanted: Wanted) -> Optional[Bar]:
        time = datetime.fromisoformat(str(record["t"]).replace("Z", "+00:00")).timestamp()
        if wanted.seconds >= DAY_SECONDS:
            time = day_stamp(eastern_date(time), False)
        return make_bar(time, *(record.get(name) for name in "ohlcv"))
