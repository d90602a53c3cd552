"""Researches a stock's news catalysts with Codex or Claude Code, and prints one JSON object.

python3 codex_news_catalyst_fetcher.py --symbol AAPL --provider codex --max-items 5 \\
    --company-name "Apple Inc."

The object has `success`, with an `error` where that is false; the exit status is 0 for both.
`toolOutput` holds what a failed tool has printed.

The models come from the environment: AI_NEWS_CODEX_MODEL, AI_NEWS_CODEX_REASONING_EFFORT,
AI_NEWS_CLAUDE_MODEL, AI_NEWS_CLAUDE_EFFORT. AI_NEWS_CODEX_ARTIFACTS_DIR holds a run's files.
"""

import json
import os
import signal
import sys
import tempfile
import time
from typing import Any, Dict

from helper_lib.agent_tools import AgentError, FailedRun, Question, ask_claude, ask_codex
from helper_lib.eastern_time import eastern_clock, iso_time
from helper_lib.news_catalysts import SCHEMA, read_bundle

HERE = os.path.dirname(os.path.abspath(__file__))
TOOLS = {
    "codex": ("Codex", ask_codex, "AI_NEWS_CODEX_MODEL", "AI_NEWS_CODEX_REASONING_EFFORT"),
    "claude": ("Claude Code", ask_claude, "AI_NEWS_CLAUDE_MODEL", "AI_NEWS_CLAUDE_EFFORT"),
}


def write_prompt(options: Dict[str, str], now: float) -> str:
    with open(os.path.join(HERE, "prompts", "ai_news_catalyst.md"), encoding="utf-8") as file:
        prompt = file.read()
    values = {
        "{{SYMBOL}}": options["--symbol"],
        "{{COMPANY_NAME}}": options.get("--company-name") or "not named, find it by the symbol",
        "{{CURRENT_TIME}}": f"{iso_time(now)} ({eastern_clock(now):%A, %Y-%m-%d %H:%M} in New York)",
        "{{MAX_ITEMS}}": options["--max-items"],
    }
    for placeholder, value in values.items():
        prompt = prompt.replace(placeholder, value)
    return prompt


def research(options: Dict[str, str]) -> Dict[str, Any]:
    tool, ask, model_setting, effort_setting = TOOLS[options["--provider"]]
    model = os.environ.get(model_setting, "")
    effort = os.environ.get(effort_setting, "")
    question = Question(write_prompt(options, time.time()), SCHEMA, model, effort)
    folder = os.environ.get("AI_NEWS_CODEX_ARTIFACTS_DIR") or tempfile.gettempdir()
    os.makedirs(folder, exist_ok=True)
    with tempfile.TemporaryDirectory(dir=folder) as run_folder:
        answer = ask(question, run_folder)
    now = time.time()
    return {
        **read_bundle(answer, int(options["--max-items"]), now),
        "tool": tool,
        "model": model,
        "fetchedAtEt": f"{eastern_clock(now):%Y-%m-%d %H:%M} ET",
    }


def stop(*_: Any) -> None:
    raise AgentError("The research was stopped.")


def main() -> None:
    # Ensures that the run's folder is removed on a timeout or when the app exits.
    signal.signal(signal.SIGTERM, stop)
    # Parsed as name-value pairs, since a company's name may begin with a hyphen.
    options = dict(zip(sys.argv[1::2], sys.argv[2::2]))
    try:
        print(json.dumps({"success": True, **research(options)}))
    except FailedRun as problem:
        print(json.dumps({"success": False, "error": str(problem), "toolOutput": problem.output}))
    # Catches everything: without a reply, the server would retry with the next interpreter.
    except Exception as problem:
        print(json.dumps({"success": False, "error": str(problem) or repr(problem)}))


if __name__ == "__main__":
    main()
