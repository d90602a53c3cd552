"""Runs helper scripts without starting Python for each: every run is a fork of this process.

Reads one JSON request a line: {args, input, env}. Prints one reply a line: {stdout, stderr, code}.
"""

import json
import os
import runpy
import sys
import tempfile

sys.path.insert(0, sys.argv[1])
# Loaded once, for all runs.
for script in ("backtest", "live_eval"):
    runpy.run_path(os.path.join(sys.argv[1], "python_strategy_lab", f"{script}.py"))


def run(request):
    files = [tempfile.TemporaryFile() for _ in range(3)]
    files[0].write(request["input"].encode())
    files[0].seek(0)
    child = os.fork()
    if child == 0:
        for number, file in enumerate(files):
            os.dup2(file.fileno(), number)
        os.environ.update(request["env"])
        sys.stdin = open(0, encoding="utf-8", closefd=False)
        sys.stdout = open(1, "w", encoding="utf-8", closefd=False)
        sys.stderr = open(2, "w", encoding="utf-8", closefd=False)
        sys.argv = request["args"]
        code = 0
        try:
            runpy.run_path(sys.argv[0], run_name="__main__")
        except SystemExit as end:
            code = end.code if isinstance(end.code, int) else 1
        except BaseException as error:
            sys.stderr.write(repr(error))
            code = 1
        sys.stdout.flush()
        sys.stderr.flush()
        os._exit(code)
    _, status = os.waitpid(child, 0)
    texts = []
    for file in files[1:]:
        file.seek(0)
        texts.append(file.read().decode("utf-8", "replace"))
    return {"stdout": texts[0], "stderr": texts[1], "code": os.WEXITSTATUS(status)}


reply_stream = os.fdopen(os.dup(1), "w", encoding="ascii")
for line in sys.stdin:
    reply_stream.write(json.dumps(run(json.loads(line))) + "\n")
    reply_stream.flush()
