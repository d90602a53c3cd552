"""Command-line arguments of the helpers."""

from __future__ import annotations

import argparse
import re
import sys
from typing import List, NoReturn


class Arguments(argparse.ArgumentParser):
    """Raises its errors, for a script whose failures are part of its output."""

    def error(self, message: str) -> NoReturn:
        raise ValueError(message)


def parse_arguments(parser: argparse.ArgumentParser) -> argparse.Namespace:
    """Like `parse_args`, but takes values that begin with a hyphen, such as the symbol -X."""
    arguments: List[str] = []
    for argument in sys.argv[1:]:
        if arguments and argument.startswith("-") and not re.match(r"--[a-z]", argument):
            arguments[-1] += f"={argument}"
        else:
            arguments.append(argument)
    return parser.parse_args(arguments)
