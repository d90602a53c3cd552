"""Framing and field encoding of the IB API's socket protocol.

A message is a 4-byte length (big endian) and its fields as text, each terminated by a NUL.
"""

from __future__ import annotations

import math
import re
from decimal import Decimal
from typing import Iterable, List, Optional

# The only version that we support. Each one adds or drops fields, so the tables of `requests` and
# `messages` are valid for this one alone. All recent Gateways support it.
PROTOCOL_VERSION = 178

# Far above any real message (fundamentals reach a few megabytes); a larger one means corruption.
MAX_FRAME_BYTES = 64 * 1024 * 1024

_UNSET_TEXTS = {"", "2147483647", "9223372036854775807", "-9223372036854775808"}
# Unset floats and decimals are sent as the maximum value of their type.
_UNSET_FROM = 1e38


def greeting() -> bytes:
    version = f"v{PROTOCOL_VERSION}".encode("ascii")
    return b"API\0" + len(version).to_bytes(4, "big") + version


def frame(fields: Iterable[object]) -> bytes:
    body = b"".join(field_text(field).encode("ascii") + b"\0" for field in fields)
    return len(body).to_bytes(4, "big") + body


def field_text(value: object) -> str:
    """Encodes one field. Rejects a NUL or any character outside printable ASCII, which would shift
    or corrupt the following fields, and with them the order.
    """
    if value is None:
        return ""
    if isinstance(value, bool):
        return "1" if value else "0"
    if isinstance(value, float):
        return _decimal_text(value)
    text = str(value)
    if any(not " " <= sign <= "~" for sign in text):
        raise ValueError(f"The IB API takes printable ASCII only, not {text!r}.")
    return text


def _decimal_text(value: float) -> str:
    if not math.isfinite(value):
        raise ValueError(f"The IB API takes finite numbers only, not {value}.")
    if value.is_integer():
        return str(int(value))
    text = repr(value)
    return format(Decimal(text), "f") if "e" in text else text


def split_fields(body: bytes) -> List[str]:
    return body.decode("utf-8", "replace").split("\0")[:-1]


def read_number(text: str) -> Optional[float]:
    if text in _UNSET_TEXTS:
        return None
    value = float(text.replace(",", ""))
    return value if abs(value) < _UNSET_FROM else None


def read_whole(text: str) -> Optional[int]:
    value = read_number(text)
    return None if value is None else int(value)


def read_prose(text: str) -> str:
    """Messages for people have non-ASCII characters as \\uXXXX, and may have markup: `the
    <br>account's margin`.
    """
    plain = re.sub(r"\\u([0-9a-fA-F]{4})", lambda match: chr(int(match.group(1), 16)), text)
    return re.sub(r" *</?[a-zA-Z][^>]*> *", " ", plain).strip(" ")
