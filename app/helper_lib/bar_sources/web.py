"""HTTP requests to a JSON web service."""

from __future__ import annotations

import json
import socket
from contextlib import suppress
from typing import Callable, Dict, Mapping, Optional
from urllib.parse import urlencode

from . import SourceError

TIMEOUT_SECONDS = 15
_TOO_MANY_REQUESTS = 429


def ask(
    label: str,
    address: str,
    query: Mapping[str, object],
    headers: Mapping[str, str],
    describe: Callable[[Dict[str, object]], Optional[str]],
) -> Dict[str, object]:
    """Returns the response's JSON object. `describe` extracts the message of an error response."""
    # Imported lazily: the import takes longer than reading a month from the cache.
    import http.client
    import urllib.error
    import urllib.request

    request = urllib.request.Request(f"{address}?{urlencode(query)}")
    for name, value in headers.items():
        # API keys must not follow a redirect.
        request.add_unredirected_header(name, value)
    status, body = 200, b""
    try:
        with urllib.request.urlopen(request, timeout=TIMEOUT_SECONDS) as response:
            body = response.read()
    except urllib.error.HTTPError as refusal:
        # The error body may be truncated; the status is enough then.
        with suppress(OSError, http.client.HTTPException):
            body = refusal.read()
        status = refusal.code
    except (OSError, http.client.HTTPException) as problem:
        reason = getattr(problem, "reason", problem)
        if isinstance(reason, socket.timeout):
            raise SourceError(f"{label} did not answer within {TIMEOUT_SECONDS} seconds.") from None
        raise SourceError(f"{label} can't be reached: {reason or type(problem).__name__}") from None
    if status == _TOO_MANY_REQUESTS:
        raise SourceError(f"{label} takes no more requests for now (HTTP 429). Try again later.")
    try:
        answer = json.loads(body)
    except ValueError:
        answer = None
    if status != 200:
        words = describe(answer) if isinstance(answer, dict) else None
        raise SourceError(words or f"{label} failed with HTTP {status}.")
    if not isinstance(answer, dict):
        raise SourceError(f"{label} sent an answer that can't be read.")
    return answer
