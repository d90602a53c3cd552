"""Writes a short bar ten times a second that tells when it was written, on the monotonic clock."""

import json
import time

while True:
    bar = dict.fromkeys(("open", "high", "low", "close", "volume"), 1)
    bar.update(type="bar", symbol="PROBE", t=time.time(), bid=time.monotonic() * 1000)
    print(json.dumps(bar), flush=True)
    time.sleep(0.1)
