"""Makes the IB client send what a test on the other side of the socket asks for.

Standard input is one JSON list of calls, each [name, arguments]. It ends when all are sent."""

import asyncio
import json
import sys
from pathlib import Path

sys.path.insert(0, str(Path(__file__).resolve().parents[2] / "app"))

from helper_lib.ib import IbClient, stock  # noqa: E402
from helper_lib.ib.orders import changed_order, order_group  # noqa: E402
from helper_lib.ib.requests import encode  # noqa: E402


async def send_orders(client, payload):
    first_id = client.next_id()
    client.next_id(), client.next_id()
    group = order_group(payload, first_id, client.accounts[0])
    await client.send(*(encode("placeOrder", order.values) for order in group))


async def change(client, price, quantity, **wanted):
    orders = await client.open_orders()
    order = next(one for one in orders if wanted.items() <= one.items())
    await client.send(encode("placeOrder", changed_order(order, price, quantity)))


async def main():
    host, port, client_id = sys.argv[1:]
    async with IbClient(host, int(port), int(client_id)) as client:
        for name, arguments in json.load(sys.stdin):
            if name == "orders":
                await send_orders(client, **arguments)
            elif name == "change":
                await change(client, **arguments)
            elif name == "cancel":
                await client.send(encode("cancelOrder", {"orderId": arguments["order_id"]}))
            elif name.startswith("follow_"):
                symbol = arguments.pop("symbol", None)
                contract = {"contract": stock(symbol)} if symbol else {}
                extra = {} if name == "follow_account" else {"listener": lambda *_: None}
                await getattr(client, name)(**contract, **arguments, **extra)
            else:
                symbol = arguments.pop("symbol", None)
                contract = {"contract": stock(symbol)} if symbol else {}
                await getattr(client, name)(**contract, **arguments)
        await client.check_alive()  # everything before it has arrived


asyncio.run(main())
