"""The protocol of the long-lived helpers: one JSON object per line, in both directions."""

from __future__ import annotations

import asyncio
import json
import sys
import threading
from typing import Any, AsyncIterator, Dict, Optional


async def read_lines() -> AsyncIterator[Dict[str, Any]]:
    """The lines of standard input until it ends."""
    loop = asyncio.get_running_loop()
    lines: asyncio.Queue[Optional[str]] = asyncio.Queue()

    def forward() -> None:
        # A thread, since Windows can't wait for a pipe and for sockets at once.
        for line in sys.stdin:
            loop.call_soon_threadsafe(lines.put_nowait, line)
        loop.call_soon_threadsafe(lines.put_nowait, None)

    threading.Thread(target=forward, daemon=True).start()
    while True:
        line = await lines.get()
        if line is None:
            return
        if line.strip():
            yield json.loads(line)


def write_line(line: Dict[str, Any]) -> None:
    sys.stdout.write(json.dumps(line, separators=(",", ":")) + "\n")
    sys.stdout.flush()
