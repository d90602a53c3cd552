"""Has an agent tool write the market brief and the Hebrew texts, in one run without tools."""

from __future__ import annotations

import json
import os
import shutil
import tempfile
import time
from collections import Counter
from pathlib import Path
from typing import Any, Dict, List, Tuple

from helper_lib.agent_tools import AgentError, Question, ask_claude, ask_codex, object_schema
from helper_lib.eastern_time import iso_time

from .items import Item, save_json
from .texts import MAX_SUMMARY_LENGTH, MAX_TITLE_LENGTH, one_line, plain_text

PROMPT_FILE = Path(__file__).resolve().parents[2] / "prompts" / "ai_news_brief.md"
# The news tape shows no more of a summary.
MAX_PROMPT_SUMMARY_LENGTH = 160
TOOLS = {"codex": ("QELT_CODEX_CLI", ask_codex), "claude": ("QELT_CLAUDE_CLI", ask_claude)}

_TEXT = {"type": "string"}
_TRANSLATION = object_schema({"id": _TEXT, "titleHe": _TEXT, "summaryHe": _TEXT})
SCHEMA = object_schema(
    {
        "overviewMarkdown": _TEXT,
        "overviewMarkdownHe": _TEXT,
        "translations": {"type": "array", "items": _TRANSLATION},
    }
)


def update_brief(items: List[Item], settings: Dict[str, Any]) -> bool:
    """Writes the brief and adds Hebrew to the items, which come newest first.

    Returns False, without running the agent, when there is nothing new to summarize or translate.
    """
    per_feed = settings.get("latest_per_feed", 5)
    latest = _latest_of_each_source(items, per_feed)
    newest = items[: settings.get("translate_latest", 36)]
    untranslated = {str(n): item for n, item in enumerate(newest, 1) if not item["title_he"]}
    if not latest or (not untranslated and os.path.exists(settings["output_json"])):
        return False

    news = {
        "now": iso_time(time.time()),
        "headlines": [
            {"source": item["source_name"], "time": item["published_at_utc"], **_texts_of(item)}
            for item in latest
        ],
        "translate": [{"id": key, **_texts_of(item)} for key, item in untranslated.items()],
    }
    news_json = json.dumps(news, indent=2, ensure_ascii=False).encode("utf-8", "replace").decode()
    prompt = PROMPT_FILE.read_text(encoding="utf-8").replace("{{NEWS_JSON}}", news_json)
    provider, answer = _ask(prompt, settings)

    now = iso_time(time.time())
    translations = answer.get("translations")
    for translation in translations if isinstance(translations, list) else []:
        item = untranslated.get(_text_in(translation, "id"))
        title = plain_text(_text_in(translation, "titleHe"), MAX_TITLE_LENGTH)
        if item and title:
            item.update(
                title_he=title,
                summary_he=plain_text(_text_in(translation, "summaryHe"), MAX_SUMMARY_LENGTH),
                translation_language="he",
                translation_provider=provider,
                translated_at_utc=now,
            )
    brief = {
        "generated_at_utc": now,
        "provider": provider,
        # The tool's default model, which it doesn't report.
        "model": None,
        "latest_per_feed": per_feed,
        "source_count": len({item["source_id"] for item in latest}),
        "item_count": len(latest),
        "overview_markdown": _text_in(answer, "overviewMarkdown"),
        "overview_markdown_he": _text_in(answer, "overviewMarkdownHe"),
    }
    save_json(settings["output_json"], brief)
    return True


def _latest_of_each_source(items: List[Item], count: int) -> List[Item]:
    seen: Counter[str] = Counter()
    latest = []
    for item in items:
        seen[item["source_id"]] += 1
        if seen[item["source_id"]] <= count:
            latest.append(item)
    return latest


def _texts_of(item: Item) -> Dict[str, str]:
    return {"title": item["title"], "summary": one_line(item["summary"], MAX_PROMPT_SUMMARY_LENGTH)}


def _text_in(record: Any, key: str) -> str:
    value = record.get(key) if isinstance(record, dict) else None
    return value.strip() if isinstance(value, str) else ""


def _ask(prompt: str, settings: Dict[str, Any]) -> Tuple[str, Dict[str, Any]]:
    """Asks the first installed tool, and the next when that one fails: it may be signed out."""
    deadline = time.monotonic() + settings.get("timeout_seconds", 150)
    failures = []
    for name in settings.get("providers", TOOLS):
        variable, ask = TOOLS[name]
        seconds = deadline - time.monotonic()
        if seconds <= 0 or not shutil.which(os.environ.get(variable) or name):
            continue
        question = Question(prompt, SCHEMA, "", "low", may_search=False, timeout_seconds=seconds)
        try:
            with tempfile.TemporaryDirectory(prefix="nimbrel-news-") as folder:
                answer = ask(question, folder)
        except (AgentError, OSError) as problem:
            failures.append(str(problem))
            continue
        if _text_in(answer, "overviewMarkdown"):
            return f"{name}_cli", answer
        failures.append(f"The answer of {name} holds no brief.")
    raise AgentError(" ".join(failures) or "Neither Codex nor Claude Code is installed.")
