"""The one way in which a user's strategy is loaded and called, in a backtest and live."""

from __future__ import annotations

import json
import sys
import traceback
import types
from contextlib import contextmanager
from typing import Any, Dict, Iterator, Optional, Tuple

from .bar_list import BarList
from .decisions import Decision, Problem, read_decision
from .new_york_zone import ensure_new_york_zone
from .reply import LabError
from .schedule import Schedule


class Strategy:
    """Each call gets its arguments as if fresh, whatever the previous one did to them."""

    def __init__(self, path: str, params: Dict[str, Any], schedule: Schedule) -> None:
        self._path = path
        self._schedule = schedule
        self._params_json = json.dumps(params)
        self._bars = BarList()
        self.add_bar = self._bars.add

        ensure_new_york_zone()
        with self._describing_errors(), open(path, "rb") as source:
            self._code = compile(source.read(), path, "exec", dont_inherit=True)
        self._module = self._load()

    def _load(self) -> types.ModuleType:
        module = types.ModuleType("lab_strategy")
        module.__file__ = self._path
        # Dataclasses look their module up here.
        sys.modules[module.__name__] = module
        with self._describing_errors():
            exec(self._code, module.__dict__)
        if not callable(getattr(module, "evaluate", None)):
            raise LabError("The strategy must define evaluate(bars, position, params).")
        return module

    def decides_alike_afresh(self, position: Dict[str, Any], action: str) -> bool:
        """Whether code that remembers no earlier call returns the same action, as it must live."""
        try:
            return self.decide(position, self._load())[0].action == action
        except LabError:
            return False

    def decide(
        self, position: Dict[str, Any], module: Optional[types.ModuleType] = None
    ) -> Tuple[Decision, Optional[Problem]]:
        """Calls `evaluate` with the bars added so far."""
        side = position["side"]
        bars = self._bars.lend()
        params = {**json.loads(self._params_json), **self._schedule.params_at(bars[-1])}
        with self._describing_errors():
            decision = (module or self._module).evaluate(bars, position, params)
        if decision and not isinstance(decision, dict):
            raise LabError(f"evaluate must return a dict or None, not {type(decision).__name__}.")
        return read_decision(decision or {}, side, self._bars.lend())

    @contextmanager
    def _describing_errors(self) -> Iterator[None]:
        try:
            yield
        except BaseException as error:  # Includes sys.exit().
            raise LabError(self._describe(error)) from error

    def _describe(self, error: BaseException) -> str:
        """Returns Python's error message and the last strategy line that ran."""
        frames = traceback.extract_tb(error.__traceback__)
        lines = [frame.lineno for frame in frames if frame.filename == self._path]
        hint = ""
        if isinstance(error, ModuleNotFoundError):
            hint = ". Only Python's standard library is sure to be there"
        line = f" (line {lines[-1]})" if lines else ""
        return f"{type(error).__name__}: {error}{line}{hint}"
