"""Checks whether IB Gateway or TWS accepts API connections at an address.

The last line of standard output is {"success": true, "latencyMs": 41, "sample": "paper account",
"account": "DU1234567", "isReadOnly": false} or {"success": false, "latencyMs": 4000, "error": "...",
"answered": false}. `answered` is true when the API is there but refuses; `isReadOnly` when it would
refuse orders. It ends within twice `--timeout` seconds and leaves no connection behind.
"""

import argparse
import asyncio
import json
import time

from helper_lib.ib import IbError, IbNotConnected, connect_with_free_id
from helper_lib.ib.errors import INVALID_REQUEST


async def probe(host: str, port: int, client_id: int, seconds: float) -> dict:
    try:
        client = await asyncio.wait_for(connect_with_free_id(host, port, client_id), seconds)
    except asyncio.TimeoutError:
        error = f"No API answer within {seconds:g} seconds."
        return {"success": False, "error": error, "answered": False}
    except IbError as problem:
        answered = problem.code is not None or not isinstance(problem, IbNotConnected)
        return {"success": False, "error": str(problem), "answered": answered}
    is_read_only = False
    try:
        await client.snapshot("allOpenOrders", timeout=seconds)
    except IbError as problem:
        # A read-only API doesn't even list orders.
        is_read_only = problem.code == INVALID_REQUEST
    await client.close()
    account = client.accounts[0]
    # IB's paper account ids start with D.
    kind = "paper" if account.upper().startswith("D") else "live"
    return {
        "success": True,
        "sample": f"{kind} account",
        "account": account,
        "isReadOnly": is_read_only,
    }


def main() -> None:
    parser = argparse.ArgumentParser()
    parser.add_argument("--host", default="127.0.0.1")
    parser.add_argument("--port", type=int, required=True)
    parser.add_argument("--client-id", type=int, default=7)
    parser.add_argument("--timeout", type=float, default=4)
    options = parser.parse_args()
    started = time.monotonic()
    answer = asyncio.run(probe(options.host, options.port, options.client_id, options.timeout))
    print(json.dumps({**answer, "latencyMs": round((time.monotonic() - started) * 1000)}))


if __name__ == "__main__":
    main()
