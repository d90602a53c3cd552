"""Keeps the simulation account: one JSON document, replaced as a whole or not at all."""

from __future__ import annotations

import argparse
import json
import os
import sys
from typing import Any, Dict, List, Optional

from helper_lib.files import replace_file

FILE_NAME = "account.json"


def load_state(path: str) -> Optional[Dict[str, Any]]:
    """Returns None if nothing was ever saved. A damaged file raises; it is not an empty account."""
    try:
        with open(path, encoding="utf-8") as file:
            return read_object(file.read())
    except FileNotFoundError:
        return None
    except ValueError as problem:
        raise ValueError(f"The simulation account in {path} is damaged: {problem}") from problem


def save_state(path: str, text: str) -> None:
    # Validates first: a server that dies while writing to us leaves a truncated document.
    read_object(text)
    replace_file(path, text)


def read_object(text: str) -> Dict[str, Any]:
    state = json.loads(text)
    if not isinstance(state, dict):
        raise ValueError("it holds no account")
    return state


def answer(arguments: List[str]) -> Dict[str, Any]:
    parser = argparse.ArgumentParser(description=__doc__)
    parser.add_argument("--root", required=True, help="the folder of the account")
    commands = parser.add_subparsers(dest="command", required=True)
    commands.add_parser("load-state")
    save = commands.add_parser("save-state")
    save.add_argument("--input", choices=["-"], required=True, help="standard input")
    options = parser.parse_args(arguments)
    path = os.path.join(options.root, FILE_NAME)
    try:
        if options.command == "load-state":
            return {"success": True, "state": load_state(path)}
        save_state(path, sys.stdin.read())
        return {"success": True}
    except (OSError, ValueError) as problem:
        return {"success": False, "error": str(problem)}


if __name__ == "__main__":
    # An unbuffered standard output may write only a part of a long account.
    with open(sys.stdout.fileno(), "wb", closefd=False) as output:
        output.write(json.dumps(answer(sys.argv[1:])).encode() + b"\n")
