"""Collects headlines from RSS and Atom feeds and from X accounts, and has an agent summarize them.

python3 aggregate_feeds.py --config feeds.json --output items.csv --status-json status.json

Exits with 0 when at least one source answered. X's state goes into the status file. Environment:

X_FOLLOW_USERS           the handles, separated by line breaks or commas
X_MANUAL_LOGIN=1         first opens a window in which the user signs in to X
NIMBREL_BROWSER          the Chrome, Edge or Chromium that reads X
QELT_CODEX_CLI, QELT_CLAUDE_CLI                               the agent tools
REALTIME_NEWS_FEED_URLS, X_BASE_URL, X_LOGIN_WITHOUT_WINDOW   for stand-ins
"""

import argparse
import json
import os
import signal
import sys
import time
from dataclasses import asdict

sys.path.insert(1, os.path.dirname(os.path.dirname(os.path.abspath(__file__))))

from helper_lib.agent_tools import AgentError  # noqa: E402
from helper_lib.eastern_time import iso_time  # noqa: E402
from news_worker.brief import update_brief  # noqa: E402
from news_worker.feeds import list_feeds, read_feeds  # noqa: E402
from news_worker.items import load_items, merge_items, save_items, save_json  # noqa: E402
from news_worker.x_accounts import read_x  # noqa: E402


def read_options() -> argparse.Namespace:
    parser = argparse.ArgumentParser(description="Collects market headlines.")
    parser.add_argument("--config", required=True)
    parser.add_argument("--output", required=True)
    parser.add_argument("--status-json", required=True)
    parser.add_argument("--timeout-seconds", type=float, default=20, help="for each page of X")
    return parser.parse_args()


def main() -> int:
    options = read_options()
    with open(options.config, encoding="utf-8") as file:
        config = json.load(file)
    data_folder = os.path.dirname(os.path.abspath(options.status_json))
    is_login = os.environ.get("X_MANUAL_LOGIN") == "1"

    posts, x = read_x(os.path.join(data_folder, "x-profile"), is_login, options.timeout_seconds)
    feeds = list_feeds(config)
    articles, failures = read_feeds(feeds, config.get("feed_timeout_seconds", 15))
    for failure in failures:
        print(failure, file=sys.stderr)
    has_answer = len(failures) < len(feeds) or x.usable_source_count > 0
    if not has_answer and not is_login:
        # Signing in to X wouldn't help a computer that is offline.
        x.last_error = "No news source answered. Check the internet connection."
        x.last_error_code = "no_news_source"
    save_json(options.status_json, {"generated_at_utc": iso_time(time.time()), "x": asdict(x)})
    if not has_answer:
        return 1

    known = load_items(options.output)
    items = merge_items(known, [*posts, *articles], time.time())
    # Saved before the agent runs, so that the items survive its failure.
    save_items(options.output, items)
    new_count = len({item["item_uid"] for item in items} - {item["item_uid"] for item in known})
    print(
        f"{new_count} new items from {len(feeds) - len(failures)} of {len(feeds)} feeds"
        f" and {x.usable_source_count} of {x.source_count} X accounts."
    )

    settings = config.get("ai_summary") or {}
    if settings.get("output_json"):
        try:
            if update_brief(items, settings):
                save_items(options.output, items)
        except AgentError as problem:
            print(f"The AI brief was not updated. {problem}", file=sys.stderr)
    return 0


if __name__ == "__main__":
    # Unwinds first, so that temporary files are removed, and then dies by the signal: after an exit
    # code the server would retry with its next interpreter.
    signal.signal(signal.SIGTERM, signal.default_int_handler)
    sys.exit(main())
