"""Keeps an account's fills and refusals over a restart of the app. The Gateway may list them no more."""

from __future__ import annotations

import asyncio
import json
import os
from typing import Callable, Optional

from ..files import replace_file
from .errors import IbError
from .messages import Record


class FillFile:
    """Without a folder nothing is kept. A failure only costs the fills that the Gateway doesn't list, so
    it is reported to `on_trouble` and never raised.
    """

    def __init__(
        self, folder: Optional[str], account: str, on_trouble: Callable[[IbError], None]
    ) -> None:
        self._path = folder and os.path.join(folder, f"ib-fills-{account}.json")
        self._on_trouble = on_trouble
        self._saved = ""
        self._saving = asyncio.Lock()

    def load(self) -> Record:
        if not self._path:
            return {}
        try:
            with open(self._path, encoding="utf-8") as file:
                return dict(json.load(file))
        except FileNotFoundError:
            return {}
        except (OSError, ValueError) as problem:
            self._on_trouble(IbError(f"The day's fills can't be read: {problem}"))
            return {}

    async def save(self, saved: Record) -> None:
        async with self._saving:
            text = json.dumps(saved)
            if not self._path or text == self._saved:
                return
            try:
                await asyncio.to_thread(replace_file, self._path, text)
                self._saved = text
            except OSError as problem:
                self._on_trouble(IbError(f"The day's fills can't be saved: {problem}"))
