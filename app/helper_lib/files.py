"""Writes files so that a crash leaves either the old content or the new one."""

from __future__ import annotations

import os
import tempfile
import time
from contextlib import suppress


def replace_file(path: str, text: str) -> None:
    """Creates the folder if needed. Only the user can read the file."""
    folder, name = os.path.split(path)
    os.makedirs(folder, exist_ok=True)
    # A unique name: a write by a server that was killed may still be running.
    descriptor, temporary = tempfile.mkstemp(".tmp", f"{name}.", folder)
    try:
        with open(descriptor, "w", encoding="utf-8") as file:
            file.write(text)
            file.flush()
            os.fsync(file.fileno())
        _rename(temporary, path)
    except BaseException:
        with suppress(OSError):
            os.remove(temporary)
        raise


def _rename(temporary: str, path: str) -> None:
    for seconds in (0.01, 0.05, 0.2, 0.5):
        try:
            return os.replace(temporary, path)
        except PermissionError:
            # Windows refuses while a virus scanner has the last version open.
            time.sleep(seconds)
    os.replace(temporary, path)
