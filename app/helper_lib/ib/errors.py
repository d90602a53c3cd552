"""The Gateway's error messages: failures that reach the caller, and notices that don't."""

from __future__ import annotations

from typing import Any, Dict, Optional

CLIENT_ID_IN_USE = 326
TOO_MANY_SYMBOLS = 101
HISTORY_FAILURE = 162
NO_SUCH_CONTRACT = 200
INVALID_REQUEST = 321
CONNECTIVITY_LOST = 1100
CONNECTIVITY_RESTORED_DATA_LOST = 1101
CONNECTIVITY_RESTORED = 1102
DATA_FARM_BROKEN = 2103
BARS_ENDED = 10225

ORDER_CANCELLED = 202
SHORT_SALE_HELD = 404
CHANGE_REFUSED = 2102

# Sent as errors, but the request or order continues. So are all others from 2100 to 2199.
_NOTICES = {
    399,  # order message, such as "will not be placed at the exchange until ..."
    SHORT_SALE_HELD,
    10090,  # part of the requested market data is not subscribed: prices may come or not
    10167,  # delayed market data is shown instead
    10349,  # the time in force was set by the user's order preset
}


class IbError(Exception):
    """An error with the Gateway's own message; `code` is None for connection failures.

    `outcome` says what became of an order, a change or a cancel, as in `app/shared/api.ts`.

    What we say ourselves about orders is named by its key in `app/shared/coded-texts`, with the
    values that it needs, so that the user reads it in either language."""

    outcome = "refused"

    def __init__(self, message: str, code: Optional[int] = None, **values: object) -> None:
        # A new Gateway's API is read-only, and IB's message doesn't say where to change that.
        is_read_only = code == INVALID_REQUEST and "Read-Only mode" in message
        super().__init__("IB_READ_ONLY" if is_read_only else message)
        self.code = code
        self._values = values

    def to_record(self) -> Dict[str, Any]:
        values = {
            name: value.to_record() if isinstance(value, IbError) else value
            for name, value in self._values.items()
        }
        return {"text": str(self), "values": values}

    def to_reply(self) -> Dict[str, Any]:
        """Returns the reply to a command that has failed with it."""
        failure = {"error": self.to_record(), "code": self.code, "outcome": self.outcome}
        return {"success": False, **failure}


class IbNotConnected(IbError):
    """There is no connection, or it closed before the response arrived."""

    outcome = "notSent"


class IbUncertain(IbError):
    """An order, a change or a cancel was sent, and it isn't known what became of it."""

    outcome = "unknown"

    @classmethod
    def because_of(cls, reason: IbError) -> IbUncertain:
        return cls(str(reason), reason.code, **reason._values)


def is_notice(code: int, message: str) -> bool:
    if code == CHANGE_REFUSED:
        return False
    return 2100 <= code < 2200 or code in _NOTICES or "Warning:" in message
