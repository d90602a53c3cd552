"""Makes ZoneInfo("America/New_York") work without the system's zone tables, as on Windows."""

from __future__ import annotations

import io
import struct
import zoneinfo

_KEYS = ("America/New_York", "US/Eastern")


def _zone_file() -> bytes:
    """TZif version 2 (RFC 8536) without transitions: the rule in force since 2007 decides."""
    header = b"TZif2" + bytes(15) + struct.pack(">6l", 0, 0, 0, 0, 1, 4)
    standard_time = struct.pack(">lBB", -5 * 3600, 0, 0) + b"EST\0"
    return (header + standard_time) * 2 + b"\nEST5EDT,M3.2.0,M11.1.0\n"


def ensure_new_york_zone() -> None:
    system_zone = zoneinfo.ZoneInfo
    try:
        system_zone(_KEYS[0])
        return
    except zoneinfo.ZoneInfoNotFoundError:
        new_york = system_zone.from_file(io.BytesIO(_zone_file()), key=_KEYS[0])

    class ZoneInfo(zoneinfo.ZoneInfo):
        def __new__(cls, key: str) -> zoneinfo.ZoneInfo:  # type: ignore
            return new_york if key in _KEYS else system_zone(key)

    zoneinfo.ZoneInfo = ZoneInfo  # type: ignore
