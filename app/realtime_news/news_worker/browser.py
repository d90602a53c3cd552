"""Drives an installed Chrome, Edge or Chromium by the DevTools protocol over a pair of pipes.

No port is opened, so no other program can reach the signed-in session, and the browser ends when
this process does.
"""

from __future__ import annotations

import json
import os
import queue
import subprocess
import threading
from contextlib import suppress
from typing import Any, Dict, List, Optional

REPLY_TIMEOUT_SECONDS = 30
CLOSE_TIMEOUT_SECONDS = 10


class BrowserError(Exception):
    """A browser command failed; the message says why."""


class BrowserClosed(BrowserError):
    pass


class Browser:
    """Use it in a `with` statement. `window_url` opens a window; without it nothing is shown."""

    def __init__(self, executable: str, profile: str, window_url: Optional[str] = None) -> None:
        os.makedirs(profile, mode=0o700, exist_ok=True)
        command = [
            executable,
            f"--user-data-dir={profile}",
            "--remote-debugging-pipe",
            "--window-size=1100,900",
            "--no-first-run",
            "--no-default-browser-check",
            "--hide-crash-restore-bubble",
            "--disable-background-networking",
            "--disable-component-update",
            "--disable-sync",
        ]
        # Chromium refuses its sandbox to root, as in containers.
        if hasattr(os, "getuid") and os.getuid() == 0:
            command += ["--no-sandbox", "--test-type"]
        command += [window_url] if window_url else ["--headless=new", "about:blank"]
        browser_input, commands = os.pipe()
        self._output, browser_output = os.pipe()
        try:
            self._process = _start(command, browser_input, browser_output)
        except OSError as problem:
            raise BrowserError(f"The browser can't be started: {problem}") from problem
        finally:
            os.close(browser_input)
            os.close(browser_output)
        self._commands = open(commands, "wb")
        self._replies: queue.Queue[Optional[Dict[str, Any]]] = queue.Queue()
        self._last_id = 0
        threading.Thread(target=self._read_replies, daemon=True).start()

    def __enter__(self) -> Browser:
        return self

    def __exit__(self, *_: Any) -> None:
        # An orderly close writes the cookies to the profile.
        with suppress(OSError):
            self._write({"id": 0, "method": "Browser.close"})
        try:
            self._process.wait(CLOSE_TIMEOUT_SECONDS)
        except subprocess.TimeoutExpired:
            self._process.kill()
            self._process.wait()
        with suppress(OSError):
            self._commands.close()

    def send(self, method: str, session: Optional[str] = None, **params: Any) -> Dict[str, Any]:
        """Returns the command's result. `session` addresses an attached page."""
        self._last_id += 1
        message = {"id": self._last_id, "method": method, "params": params}
        try:
            self._write({**message, "sessionId": session} if session else message)
            reply = self._replies.get(timeout=REPLY_TIMEOUT_SECONDS)
            # Skips late replies to commands that have timed out.
            while reply and reply["id"] != self._last_id:
                reply = self._replies.get(timeout=REPLY_TIMEOUT_SECONDS)
        except queue.Empty:
            raise BrowserError(f"No answer within {REPLY_TIMEOUT_SECONDS} s.") from None
        except OSError:
            reply = None
        if reply is None:
            raise BrowserClosed("The browser has closed, or could not start.")
        if "error" in reply:
            raise BrowserError(f"{method} failed: {reply['error'].get('message')}")
        return reply["result"]

    def _write(self, message: Dict[str, Any]) -> None:
        self._commands.write(json.dumps(message).encode() + b"\0")
        self._commands.flush()

    def _read_replies(self) -> None:
        pending = b""
        for chunk in iter(lambda: os.read(self._output, 65536), b""):
            *texts, pending = (pending + chunk).split(b"\0")
            for text in texts:
                message = json.loads(text.decode("utf-8", "replace"))
                if "id" in message:
                    self._replies.put(message)
        os.close(self._output)
        self._replies.put(None)


def _start(command: List[str], browser_input: int, browser_output: int) -> subprocess.Popen:
    silent = subprocess.DEVNULL
    if os.name == "nt":
        import msvcrt

        handles = [msvcrt.get_osfhandle(pipe) for pipe in (browser_input, browser_output)]
        for handle in handles:
            os.set_handle_inheritable(handle, True)
        return subprocess.Popen(
            [*command, f"--remote-debugging-io-pipes={handles[0]},{handles[1]}"],
            stdin=silent,
            stdout=silent,
            stderr=silent,
            startupinfo=subprocess.STARTUPINFO(lpAttributeList={"handle_list": handles}),
        )
    # The browser expects the pipes as descriptors 3 and 4, which Popen can't assign.
    renumber = 'exec "$@" 3<&0 4>&1 </dev/null >/dev/null'
    return subprocess.Popen(
        ["/bin/sh", "-c", renumber, "sh", *command],
        stdin=browser_input,
        stdout=browser_output,
        stderr=silent,
    )
