"""Runs a helper script whose clock, input and network are those of the day.

Whenever the script has nothing left to do, it prints one JSON line {output, errors, network, nextAt},
and waits for the next line {now, commands, network} on its input. Times are in milliseconds; `nextAt`
is when its next timer is due. Entries of `network` are [connection, event, data], data in base64.
"""

import asyncio
import base64
import io
import json
import math
import os
import runpy
import selectors
import sys
import time
import traceback

# Each turn of the event loop takes so long: code that waits for a moment must see it pass.
TURN_SECONDS = 1e-6

first = json.loads(sys.stdin.readline())
steps, reports = sys.stdin, sys.stdout


class Day:
    # Since the start: for asyncio, the time since 1970 has too few digits.
    seconds = 0.0
    commands: "asyncio.Queue[dict]"
    connections: "dict[int, Connection]" = {}
    sent: list = []


def report(**more):
    texts = {"output": sys.stdout.getvalue(), "errors": sys.stderr.getvalue()}
    sys.stdout, sys.stderr = io.StringIO(), io.StringIO()
    reports.write(json.dumps({**texts, "network": Day.sent, **more}) + "\n")
    reports.flush()
    Day.sent = []


class Connection(asyncio.Transport):
    def __init__(self, loop, port):
        super().__init__()
        self.number = len(Day.connections) + 1
        self.protocol = None
        self.opened = loop.create_future()
        self._loop = loop
        self._is_closing = False
        Day.connections[self.number] = self
        Day.sent.append([self.number, "connect", port])

    def handle(self, event, data):
        if self.opened.cancelled():
            return
        if event == "opened":
            self.opened.set_result(None)
        elif event == "refused":
            self.opened.set_exception(ConnectionRefusedError(111, "Connect call failed"))
        elif self._is_closing:
            return
        elif event == "data":
            self.protocol.data_received(base64.b64decode(data))
        else:
            self._is_closing = True
            self.protocol.connection_lost(ConnectionResetError(104, "Connection reset by peer"))

    def write(self, data):
        if not self._is_closing:
            Day.sent.append([self.number, "data", base64.b64encode(data).decode()])

    def close(self):
        if self._is_closing:
            return
        self._is_closing = True
        Day.sent.append([self.number, "close", ""])
        self._loop.call_soon(self.protocol.connection_lost, None)

    abort = close

    def is_closing(self):
        return self._is_closing


class StepSelector(selectors.SelectSelector):
    """Asked for the next event of the outside world when no work is left."""

    def select(self, timeout=None):
        Day.seconds += TURN_SECONDS
        if timeout is not None and timeout <= TURN_SECONDS:
            return []
        next_at = None if timeout is None else math.ceil((Day.seconds + timeout) * 1000)
        report(nextAt=next_at and first["now"] + next_at)
        line = steps.readline()
        if not line:
            os._exit(0)
        step = json.loads(line)
        Day.seconds = max(Day.seconds, (step["now"] - first["now"]) / 1000)
        for number, event, data in step["network"]:
            Day.connections[number].handle(event, data)
        for command in step["commands"]:
            Day.commands.put_nowait(command)
        return []


class StepLoop(asyncio.SelectorEventLoop):
    def __init__(self):
        super().__init__(StepSelector())

    def time(self):
        return Day.seconds

    async def create_connection(self, protocol_factory, host=None, port=None, **_):
        connection = Connection(self, port)
        await connection.opened
        connection.protocol = protocol_factory()
        connection.protocol.connection_made(connection)
        return connection, connection.protocol


class StepPolicy(asyncio.DefaultEventLoopPolicy):
    _loop_factory = StepLoop


async def read_lines():
    Day.commands = asyncio.Queue()
    while True:
        yield await Day.commands.get()


async def run_at_once(work, *args):
    """How long a disk takes must not decide on what comes first."""
    return work(*args)


asyncio.to_thread = run_at_once
time.time = lambda: first["now"] / 1000 + Day.seconds
time.monotonic = lambda: Day.seconds
asyncio.set_event_loop_policy(StepPolicy())
sys.argv = first["args"]
sys.path.insert(0, os.path.dirname(sys.argv[0]))
sys.stdout, sys.stderr = io.StringIO(), io.StringIO()

from helper_lib import json_lines  # noqa: E402

json_lines.read_lines = read_lines
try:
    runpy.run_path(sys.argv[0], run_name="__main__")
    code = 0
except SystemExit as end:
    code = end.code if isinstance(end.code, int) else 1
except BaseException:
    traceback.print_exc()
    code = 1
report(nextAt=None, exitCode=code)
