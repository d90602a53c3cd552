"""Python loads this by itself: it moves the clock of the server's scripts."""

import json
import os
import time

clock = json.loads(os.environ["MOVED_CLOCK"])
started_at, speed = clock["startedAt"] / 1000, clock["speed"]
real_time, real_monotonic, real_sleep = time.time, time.monotonic, time.sleep

time.time = lambda: clock["from"] / 1000 + (real_time() - started_at) * speed
time.monotonic = lambda: real_monotonic() * speed
time.sleep = lambda seconds: real_sleep(seconds / speed)
