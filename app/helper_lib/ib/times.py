"""Reads the times that the workstation writes in its user's time zone."""

from __future__ import annotations

import re
from datetime import datetime, timedelta, timezone
from typing import Dict, Optional

try:
    from zoneinfo import ZoneInfo
except ImportError:  # a Python without the module
    ZoneInfo = None  # type: ignore[assignment,misc]

_TIME = re.compile(r"(\d{4})(\d\d)(\d\d)([ -]+)(\d\d):(\d\d):(\d\d)(?:\s+(\S+))?")

# Windows brings no time zone data to Python, so the usual zones are computed there.
_US_STANDARD_HOURS: Dict[str, int] = {
    "US/Eastern": -5,
    "America/New_York": -5,
    "EST": -5,
    "EST5EDT": -5,
    "US/Central": -6,
    "America/Chicago": -6,
    "US/Mountain": -7,
    "America/Denver": -7,
    "US/Pacific": -8,
    "America/Los_Angeles": -8,
}


def iso_time(text: str) -> Optional[str]:
    """`20260302 10:31:02 US/Eastern` as ISO 8601 in UTC; None when it isn't such a time."""
    match = _TIME.match(text)
    if not match:
        return None
    *date, gap, hour, minute, second, zone = match.groups()
    local = datetime(*(int(part) for part in (*date, hour, minute, second)))
    instant = _to_utc(local, "UTC" if "-" in gap and not zone else zone)
    return instant.strftime("%Y-%m-%dT%H:%M:%SZ")


def _to_utc(local: datetime, zone: Optional[str]) -> datetime:
    if zone in ("UTC", "GMT"):
        return local.replace(tzinfo=timezone.utc)
    if zone and ZoneInfo:
        try:
            return local.replace(tzinfo=ZoneInfo(zone)).astimezone(timezone.utc)
        except (KeyError, ValueError, OSError):
            pass  # not known here
    if zone in _US_STANDARD_HOURS:
        offset = _US_STANDARD_HOURS[zone] + (1 if _is_us_summer_time(local) else 0)
        return local.replace(tzinfo=timezone(timedelta(hours=offset))).astimezone(timezone.utc)
    # The workstation runs on this computer as a rule, and then in its zone.
    return local.astimezone(timezone.utc)


def _is_us_summer_time(local: datetime) -> bool:
    """From the second Sunday in March to the first one in November, at 2 o'clock."""

    def sunday(month: int, earliest_day: int) -> datetime:
        day = datetime(local.year, month, earliest_day, 2)
        return day + timedelta(days=6 - day.weekday())

    return sunday(3, 8) <= local < sunday(11, 1)
