"""Runs helper scripts in this process: to start Python, or to fork it, takes longer than most of them.

Reads one JSON request a line: {args, input, env}. Prints one reply a line: {stdout, stderr, code}.
"""

import faulthandler
import io
import json
import os
import runpy
import sys
import tempfile
import traceback

app_folder = sys.argv[1]
sys.path.insert(0, app_folder)

from helper_lib.strategy_lab import reply  # noqa: E402

# Scripts end by it, and wait for the end of the process that has started them.
os._exit = sys.exit
reply._end_with_server = lambda: None

requests = sys.stdin
replies = os.fdopen(os.dup(1), "w", encoding="ascii")
own_errors = os.dup(2)


def run(request):
    files = [tempfile.TemporaryFile() for _ in range(2)]
    for number, file in enumerate(files, 1):
        os.dup2(file.fileno(), number)
    os.environ.update(request["env"])
    path = list(sys.path)
    sys.argv = request["args"]
    sys.stdin = io.StringIO(request["input"])
    sys.stdout = open(1, "w", encoding="utf-8", closefd=False)
    sys.stderr = open(2, "w", encoding="utf-8", closefd=False)
    streams = sys.stdout, sys.stderr
    code = 0
    try:
        runpy.run_path(sys.argv[0], run_name="__main__")
    except SystemExit as end:
        code = end.code if isinstance(end.code, int) else 1
    except BaseException:
        traceback.print_exc()
        code = 1
    faulthandler.cancel_dump_traceback_later()
    sys.path[:] = path
    texts = []
    for stream, file in zip(streams, files):
        stream.flush()
        file.seek(0)
        texts.append(file.read().decode("utf-8", "replace"))
    os.dup2(own_errors, 2)
    return {"stdout": texts[0], "stderr": texts[1], "code": code}


for line in requests:
    replies.write(json.dumps(run(json.loads(line))) + "\n")
    replies.flush()
