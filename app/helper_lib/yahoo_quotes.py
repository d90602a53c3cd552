"""Quotes of Yahoo Finance's stream: protobuf records, of which these are the fields in use."""

import base64
import math
import struct
from typing import Any, Dict, Iterator, Tuple, Union

# Field number -> name and type. Integers are zigzag-encoded, enums plain.
FIELDS = {
    1: ("id", "text"),
    2: ("price", "float"),
    3: ("time_ms", "zigzag"),
    7: ("market_hours", "enum"),
    8: ("change_percent", "float"),
    9: ("day_volume", "zigzag"),
    12: ("change", "float"),
    23: ("bid", "float"),
    25: ("ask", "float"),
    46: ("day_change", "float"),
}
VARINT, EIGHT_BYTES, BYTES, FOUR_BYTES = 0, 1, 2, 5
WIRE_TYPES = {"text": BYTES, "float": FOUR_BYTES, "zigzag": VARINT, "enum": VARINT}


def yahoo_id(symbol: str) -> str:
    """Yahoo writes share classes with a hyphen; after a dot it expects an exchange."""
    return symbol[:-2] + "-" + symbol[-1] if symbol.endswith((".A", ".B")) else symbol


def read_quote(coded: str) -> Dict[str, Any]:
    """Decodes one base64 record. A field at its zero value is absent from the record.

    Raises ValueError for a truncated or invalid record.
    """
    quote: Dict[str, Any] = {}
    for number, wire_type, value in _fields(base64.b64decode(coded, validate=True)):
        name, kind = FIELDS.get(number, ("", ""))
        if not name:
            continue
        if wire_type != WIRE_TYPES[kind]:
            raise ValueError(f"Field {number} of a quote has the wire type {wire_type}.")
        if kind == "text":
            quote[name] = value.decode("utf-8")
        elif kind == "float":
            quote[name] = shortest_float(value)
        elif kind == "zigzag":
            quote[name] = (value >> 1) ^ -(value & 1)
        else:
            quote[name] = value
    return quote


def shortest_float(four_bytes: bytes) -> float:
    """Returns the shortest decimal for a 32-bit float: 230.1, not 230.10000610351562."""
    (exact,) = struct.unpack("<f", four_bytes)
    if not math.isfinite(exact):
        raise ValueError("A quote holds a number that is none.")
    for digits in range(6, 9):
        short = float(f"{exact:.{digits}g}")
        if struct.pack("<f", short) == four_bytes:
            return short
    return exact


def _fields(record: bytes) -> Iterator[Tuple[int, int, Union[int, bytes]]]:
    position = 0
    while position < len(record):
        tag, position = _varint(record, position)
        wire_type = tag & 7
        if wire_type == VARINT:
            value, position = _varint(record, position)
            yield tag >> 3, wire_type, value
            continue
        if wire_type == BYTES:
            length, position = _varint(record, position)
        elif wire_type in (EIGHT_BYTES, FOUR_BYTES):
            length = 8 if wire_type == EIGHT_BYTES else 4
        else:
            raise ValueError(f"A quote holds the unknown wire type {wire_type}.")
        if position + length > len(record):
            raise ValueError("A quote is cut off.")
        yield tag >> 3, wire_type, record[position : position + length]
        position += length


def _varint(record: bytes, position: int) -> Tuple[int, int]:
    value = 0
    for shift in range(0, 64, 7):
        if position >= len(record):
            raise ValueError("A quote is cut off.")
        byte = record[position]
        position += 1
        value |= (byte & 0x7F) << shift
        if byte < 0x80:
            return value, position
    raise ValueError("A quote holds a number that is too long.")
