"""The `bars` argument of a strategy.

Copying the bars for each call would make a backtest slow. Instead one list is lent out, and what a
strategy changes in it is noticed and undone before the next call.
"""

from __future__ import annotations

from typing import Any, Callable, Dict, List, Tuple

# A live strategy has no more bars than this either. Without a limit, one that reads them all on each
# call would need hours for a year of minutes.
MAX_BARS = 5_000
# So many surplus bars are dropped at once, because strategies remember indexes between two calls.
_SURPLUS = 1_000

# By id: each list or bar that was changed since the last call, with its content before.
_changed: Dict[int, Tuple[Any, Any]] = {}


def _watched(base: type, mutators: str) -> type:
    """A subclass of list or dict that saves its content before the first change."""

    def saving_first(mutate: Callable[..., Any]) -> Callable[..., Any]:
        def method(self: Any, *args: Any, **kwargs: Any) -> Any:
            if id(self) not in _changed:
                _changed[id(self)] = (self, base(self))
            return mutate(self, *args, **kwargs)

        return method

    methods = {name: saving_first(getattr(base, name)) for name in mutators.split()}
    # Copies belong to the strategy: they are plain, and nothing undoes their changes.
    methods["__reduce_ex__"] = lambda self, _protocol: (base, (base(self),))
    return type(base.__name__, (base,), {"__slots__": (), **methods})


_SHARED = "__setitem__ __delitem__ clear pop "
_Bar = _watched(dict, _SHARED + "__ior__ popitem setdefault update")
_Bars = _watched(list, _SHARED + "__iadd__ __imul__ append extend insert remove reverse sort")


def _undo_changes() -> None:
    while _changed:
        _, (changed, content) = _changed.popitem()
        if isinstance(changed, list):
            list.__setitem__(changed, slice(None), content)
        else:
            dict.clear(changed)
            dict.update(changed, content)


class BarList:
    def __init__(self) -> None:
        self._bars = _Bars()

    def add(self, bar: Dict[str, Any]) -> int:
        """Returns how many bars there are now."""
        _undo_changes()
        list.append(self._bars, _Bar(bar))
        if len(self._bars) >= MAX_BARS + _SURPLUS:
            list.__delitem__(self._bars, slice(_SURPLUS))
        return len(self._bars)

    def lend(self) -> List[Dict[str, Any]]:
        _undo_changes()
        return self._bars
