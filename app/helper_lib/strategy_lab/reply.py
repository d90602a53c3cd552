"""Keeps standard output for the one JSON reply, whatever a strategy prints or raises."""

from __future__ import annotations

import faulthandler
import io
import json
import math
import os
import sys
import threading
import time
from typing import Any, Callable, Dict, NoReturn

MAX_PRINTED_BYTES = 1_000_000
# The server kills a run earlier. This stops one that was started manually.
MAX_RUN_SECONDS = 305


class LabError(Exception):
    """A failure whose text is meant for the user."""


class _CappedStderr(io.RawIOBase):
    room = MAX_PRINTED_BYTES

    def writable(self) -> bool:
        return True

    def fileno(self) -> int:
        return 2

    def write(self, data: Any) -> int:
        if self.room > 0:
            self.room -= os.write(2, data[: self.room])
        return len(data)


def _end_with_server() -> None:
    """Ends this process when the one that started it is gone, as after a crash."""
    server = os.getppid()
    if sys.platform == "win32":
        import ctypes

        kernel = ctypes.windll.kernel32
        synchronize, forever, has_ended = 0x100000, -1, 0
        handle = kernel.OpenProcess(synchronize, False, server)
        if not handle or kernel.WaitForSingleObject(handle, forever) != has_ended:
            return
    else:
        while os.getppid() == server:
            time.sleep(1)
    os._exit(1)


def _to_json_value(value: Any) -> Any:
    if isinstance(value, float):
        return value if math.isfinite(value) else None
    if isinstance(value, dict):
        return {str(key): _to_json_value(item) for key, item in value.items()}
    if isinstance(value, (list, tuple)):
        return [_to_json_value(item) for item in value]
    return value if value is None or isinstance(value, (str, int)) else str(value)


def reply_and_exit(work: Callable[[], Dict[str, Any]]) -> NoReturn:
    """Prints `ok` with the fields that `work` returns, or with its `error`."""
    faulthandler.dump_traceback_later(MAX_RUN_SECONDS, exit=True, file=2)
    threading.Thread(target=_end_with_server, daemon=True).start()
    reply_stream = os.fdopen(os.dup(1), "w", encoding="ascii")
    # Also catches what child processes and C code write.
    os.dup2(2, 1)
    sys.stdout = sys.stderr = io.TextIOWrapper(
        _CappedStderr(), encoding="utf-8", errors="replace", write_through=True  # type: ignore
    )
    try:
        reply = {"ok": True, **_to_json_value(work())}
    except LabError as error:
        reply = {"ok": False, "error": str(error)}
    except Exception as error:
        reply = {"ok": False, "error": f"{type(error).__name__}: {error}"}
    reply_stream.write(json.dumps(reply, allow_nan=False) + "\n")
    reply_stream.flush()
    # Doesn't wait for threads that the strategy left running.
    os._exit(0 if reply["ok"] else 1)
