"""Sends a prompt to an agent tool and parses the JSON object in its reply."""

from __future__ import annotations

import json
import os
import subprocess
import tempfile
from dataclasses import dataclass
from typing import Any, Dict, List, Optional


class AgentError(Exception):
    """The tool gave no answer; the message says why."""


class FailedRun(AgentError):
    """The tool failed; the server extracts the reason from its output."""

    def __init__(self, tool: str, run: "subprocess.CompletedProcess[str]") -> None:
        super().__init__(f"{tool} gave no answer (exit code {run.returncode}).")
        self.output = {"stdout": run.stdout, "stderr": run.stderr}


@dataclass(frozen=True)
class Question:
    prompt: str
    schema: Dict[str, Any]
    # Empty for the tool's default.
    model: str
    effort: str
    may_search: bool = True
    timeout_seconds: Optional[float] = None


def object_schema(properties: Dict[str, Any]) -> Dict[str, Any]:
    """The JSON schema of an object, in the strict form that Codex demands."""
    return {
        "type": "object",
        "additionalProperties": False,
        "required": list(properties),
        "properties": properties,
    }


def ask_codex(question: Question, folder: str) -> Dict[str, Any]:
    schema_file, answer_file = (os.path.join(folder, name) for name in ("schema.json", "answer"))
    with open(schema_file, "w", encoding="utf-8") as file:
        json.dump(question.schema, file)
    command = os.environ.get("QELT_CODEX_CLI") or "codex"
    arguments = ["--search"] if question.may_search else []
    arguments += ["exec", "--skip-git-repo-check"]
    # The agent reads untrusted content, so it gets no write access.
    arguments += ["--sandbox", "read-only"]
    if question.model:
        arguments += ["-m", question.model]
    if question.effort:
        arguments += ["-c", f'model_reasoning_effort="{question.effort}"']
    arguments += ["-o", answer_file, "--output-schema", schema_file, "-"]
    run = _run("Codex", [command, *arguments], question, folder)
    if run.returncode != 0 or not os.path.exists(answer_file):
        raise FailedRun("Codex", run)
    with open(answer_file, encoding="utf-8") as file:
        return _read_object("Codex", file.read())


def ask_claude(question: Question, folder: str) -> Dict[str, Any]:
    command = os.environ.get("QELT_CLAUDE_CLI") or "claude"
    arguments = ["-p", "--input-format", "text", "--output-format", "json"]
    if question.model:
        arguments += ["--model", question.model]
    if question.effort:
        arguments += ["--effort", question.effort]
    # Nobody is there to approve each search, and these tools are read-only.
    tools = "WebSearch,WebFetch" if question.may_search else ""
    arguments += ["--permission-mode", "bypassPermissions", "--tools", tools]
    # Without spaces it needs no quoting, which a Windows batch file would misparse.
    schema = json.dumps(question.schema, separators=(",", ":"))
    arguments += ["--no-session-persistence", "--json-schema", schema]
    run = _run("Claude Code", [command, *arguments], question, folder)
    try:
        envelope = _read_envelope(run.stdout)
    except AgentError:
        raise FailedRun("Claude Code", run) from None
    if run.returncode != 0 or envelope.get("is_error"):
        raise FailedRun("Claude Code", run)
    answer = envelope.get("structured_output") or envelope.get("result")
    return answer if isinstance(answer, dict) else _read_object("Claude Code", str(answer))


def _read_envelope(output: str) -> Dict[str, Any]:
    """With "verbose" in its own settings, Claude Code prints a list that ends with the envelope."""
    try:
        events = json.loads(output)
    except ValueError:
        events = None
    if not isinstance(events, list):
        return _read_object("Claude Code", output)
    for event in reversed(events):
        if isinstance(event, dict) and event.get("type") == "result":
            return event
    raise AgentError("Claude Code gave no result.")


def _run(
    tool: str, command: List[str], question: Question, folder: str
) -> "subprocess.CompletedProcess[str]":
    # Files instead of pipes, so that a process left running by the tool can't block us.
    with tempfile.TemporaryFile(dir=folder) as prompt, tempfile.TemporaryFile(
        dir=folder
    ) as output, tempfile.TemporaryFile(dir=folder) as errors:
        prompt.write(question.prompt.encode())
        prompt.seek(0)
        try:
            exit_code = subprocess.call(
                command,
                stdin=prompt,
                stdout=output,
                stderr=errors,
                cwd=folder,
                timeout=question.timeout_seconds,
                creationflags=getattr(subprocess, "CREATE_NO_WINDOW", 0),
            )
        except subprocess.TimeoutExpired as problem:
            raise AgentError(f"{tool} gave no answer within {problem.timeout:.0f} s.") from None
        except FileNotFoundError:
            raise AgentError(f"{tool} isn't installed on this computer. Install it, or choose another AI.") from None
        except OSError as problem:
            raise AgentError(f"{tool} can't be started: {problem}") from problem
        texts = []
        for file in (output, errors):
            file.seek(0)
            texts.append(file.read().decode("utf-8", "replace"))
    return subprocess.CompletedProcess(command, exit_code, *texts)


def _read_object(tool: str, text: str) -> Dict[str, Any]:
    """Extracts the JSON object from a text, even inside a code fence or prose."""
    try:
        return json.loads(text[text.index("{") : text.rindex("}") + 1])
    except ValueError:
        raise AgentError(f"{tool} gave an answer that is no JSON: {text.strip()[:200]}") from None
