"""Readers for Yahoo's replies, in which any member may be absent or of another type."""

from __future__ import annotations

import math
from typing import Any, Dict, List, Optional, Union

Record = Dict[str, Any]


def dig(value: Any, *path: Union[str, int]) -> Any:
    """The value at a path of keys and indexes, or None."""
    try:
        for step in path:
            value = value[step]
    except (LookupError, TypeError):
        return None
    return value


def records(value: Any) -> List[Record]:
    return [entry for entry in value if isinstance(entry, dict)] if isinstance(value, list) else []


def number(value: Any) -> Optional[float]:
    """A finite number, bare or in the form {"raw": 1.5, "fmt": "1.50"}."""
    if isinstance(value, dict):
        value = value.get("raw")
    return value if type(value) in (int, float) and math.isfinite(value) else None


def positive(value: Any) -> Optional[float]:
    """For prices, sizes and targets, where Yahoo writes 0 for "none"."""
    found = number(value)
    return found if found is not None and found > 0 else None


def text(value: Any) -> Optional[str]:
    return (value.strip() or None) if isinstance(value, str) else None


def rounded(value: Optional[float], digits: int = 2) -> Optional[float]:
    return None if value is None else round(value, digits)
