"""Opening Range Breakout, a long-only starter strategy.

Marks the high and low of the session's first minutes, then buys the first close
above that high. The stop is the range low. Near the end of the session it closes
its position and opens no new one.

Parameters:
    orb_minutes (15): length of the opening range
    risk_reward (2.0): distance of the target, in multiples of the risk
    session_start ("09:30"), session_end ("16:00"): New York time
"""

from datetime import datetime, timezone
from functools import lru_cache
from zoneinfo import ZoneInfo

NEW_YORK = ZoneInfo("America/New_York")


@lru_cache(maxsize=2048)
def _new_york_time(date):
    """Returns (day, minutes after midnight), or None if the date doesn't parse."""
    try:
        moment = datetime.fromisoformat(str(date).replace("Z", "+00:00"))
    except ValueError:
        return None
    local = moment.replace(tzinfo=moment.tzinfo or timezone.utc).astimezone(NEW_YORK)
    return local.toordinal(), local.hour * 60 + local.minute


def _minutes(clock, fallback):
    try:
        hours, minutes = str(clock).split(":")[:2]
        return int(hours) * 60 + int(minutes)
    except ValueError:
        return fallback


def _opening_range(bars, today, start, end):
    """Returns today's bars in the range, and the previous bar's close if it is after the range."""
    in_range, previous_close = [], None
    for index in range(len(bars) - 2, -1, -1):
        bar = bars[index]
        time = _new_york_time(bar.get("date"))
        if time is None:
            continue
        day, minute = time
        if day != today or minute < start:
            break
        if minute < end:
            in_range.append(bar)
        elif previous_close is None:
            previous_close = bar["close"]
    return in_range, previous_close


def evaluate(bars, position, params):
    hold = {"action": "hold"}
    if len(bars) < 3:
        return hold
    orb_minutes = int(float(params.get("orb_minutes", 15)))
    risk_reward = float(params.get("risk_reward", 2.0))
    start = _minutes(params.get("session_start", "09:30"), 570)
    end = _minutes(params.get("session_end", "16:00"), 960)

    time = _new_york_time(bars[-1].get("date"))
    if time is None:
        return hold
    today, now = time
    is_over = params.get("near_close") or now >= end
    entered = _new_york_time(position.get("entry_date"))
    # Without trades near the close, there was no bar to exit on.
    is_left_over = entered is not None and entered[0] < today
    if position["side"] == "long" and (is_over or is_left_over):
        return {"action": "exit", "reason": "session end"}
    range_end = start + orb_minutes
    if position["side"] != "flat" or now < range_end or is_over:
        return hold

    in_range, previous_close = _opening_range(bars, today, start, range_end)
    if not in_range:
        return hold
    high = max(bar["high"] for bar in in_range)
    stop = min(bar["low"] for bar in in_range)
    close = bars[-1]["close"]
    was_above = previous_close is not None and previous_close > high
    if close <= high or was_above or close <= stop:
        return hold
    return {
        "action": "enter_long",
        "stop_loss": round(stop, 4),
        "take_profit": round(close + (close - stop) * risk_reward, 4),
        "reason": "opening range breakout",
    }
