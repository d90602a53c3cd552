"""Parses the timestamps that TWS writes in its user's time zone."""

from __future__ import annotations

import re
from datetime import date, datetime, timezone
from typing import Optional
from zoneinfo import ZoneInfo

from ..eastern_time import eastern_instant

_TIME = re.compile(r"(\d{4})(\d\d)(\d\d)([ -]+)(\d\d):(\d\d):(\d\d)(?:\s+(\S+))?")

# Python on Windows has no time-zone database, so common zones are offsets from New York.
_HOURS_BEHIND_NEW_YORK = {
    "US/Eastern": 0,
    "America/New_York": 0,
    "EST": 0,
    "US/Central": 1,
    "America/Chicago": 1,
    "US/Mountain": 2,
    "America/Denver": 2,
    "US/Pacific": 3,
    "America/Los_Angeles": 3,
}


def iso_time(text: str) -> Optional[str]:
    """Converts `20260302 10:31:02 US/Eastern` to ISO 8601 UTC; None if it doesn't parse."""
    instant = read_time(text)
    return instant and f"{instant:%Y-%m-%dT%H:%M:%SZ}"


def read_time(text: str) -> Optional[datetime]:
    """Returns the time in UTC; None if it doesn't parse."""
    match = _TIME.match(text)
    if not match:
        return None
    *parts, gap, hour, minute, second, zone = match.groups()
    day = date(*(int(part) for part in parts))
    if "-" in gap and not zone:
        zone = "UTC"
    if zone in _HOURS_BEHIND_NEW_YORK:
        minutes = (int(hour) + _HOURS_BEHIND_NEW_YORK[zone]) * 60 + int(minute)
        return datetime.fromtimestamp(eastern_instant(day, minutes) + int(second), timezone.utc)
    local = datetime(day.year, day.month, day.day, int(hour), int(minute), int(second))
    return _in_zone(local, zone).astimezone(timezone.utc)


def _in_zone(local: datetime, zone: Optional[str]) -> datetime:
    if zone in ("UTC", "GMT"):
        return local.replace(tzinfo=timezone.utc)
    try:
        return local.replace(tzinfo=ZoneInfo(zone or ""))
    except (KeyError, ValueError, OSError):
        # An unknown or missing zone counts as local time: TWS usually runs on this computer.
        return local.astimezone()
