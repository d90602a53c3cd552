"""Reads the latest posts of X accounts, in a browser profile that the user has signed in to."""

from __future__ import annotations

import os
import re
import sys
import time
from contextlib import suppress
from dataclasses import dataclass
from typing import Any, Dict, List, Tuple
from urllib.parse import urlsplit

from .browser import Browser, BrowserClosed, BrowserError
from .items import Item, make_item
from .texts import MAX_SUMMARY_LENGTH, MAX_TITLE_LENGTH, one_line, utc_time, web_url

# With the feeds and the agent's run, these two stay below the 900 s that the server allows.
SIGN_IN_TIMEOUT_SECONDS = 600
READ_TIMEOUT_SECONDS = 120
POLL_SECONDS = 0.3

_SIGN_IN_PATH = re.compile(r"/?$|/login$|/i/flow/|/account/")
# All that we know of X's markup.
_READ_PAGE = """({
  path: location.pathname,
  offersSignIn: Boolean(document.querySelector('[data-testid="login"]')),
  notice: document.querySelector('[data-testid="emptyState"]')?.innerText ?? '',
  posts: [...document.querySelectorAll('article[data-testid="tweet"]')].map((post) => ({
    text: post.querySelector('[data-testid="tweetText"]')?.innerText ?? '',
    url: post.querySelector('a time')?.closest('a').href ?? '',
    time: post.querySelector('a time')?.dateTime ?? '',
  })),
})"""


@dataclass
class XStatus:
    """The `x` object of the status file."""

    source_count: int
    error_count: int = 0
    item_count: int = 0
    usable_source_count: int = 0
    login_required: bool = False
    last_error: str = ""
    last_error_code: str = ""

    def add_error(self, message: str, code: str = "x_feed_unavailable") -> None:
        print(message, file=sys.stderr)
        self.error_count += 1
        self.last_error, self.last_error_code = message, code


class LoginRequired(Exception):
    def __str__(self) -> str:
        default = "X sign-in is required. Connect X before refreshing the live news feed."
        return super().__str__() or default


def read_x(profile: str, is_login: bool, page_seconds: float) -> Tuple[List[Item], XStatus]:
    """Returns the posts of the accounts in X_FOLLOW_USERS. Failures go into the status."""
    names = re.split(r"[\s,@]+", os.environ.get("X_FOLLOW_USERS", ""))
    handles = [name for name in names if re.fullmatch(r"\w{1,20}", name, re.ASCII)]
    base = (os.environ.get("X_BASE_URL") or "https://x.com").rstrip("/")
    executable = os.environ.get("NIMBREL_BROWSER", "")
    items: List[Item] = []
    status = XStatus(len(handles))
    try:
        if not is_login and not os.path.isdir(profile):
            raise LoginRequired()
        if not executable:
            raise BrowserError("Reading X needs Google Chrome, Microsoft Edge or Chromium.")
        if is_login:
            _sign_in(executable, profile, base)
        with Browser(executable, profile) as browser:
            if not _has_session(browser, base):
                raise LoginRequired()
            deadline = time.monotonic() + READ_TIMEOUT_SECONDS
            for handle in handles:
                seconds = min(page_seconds, deadline - time.monotonic())
                try:
                    items += _read_account(browser, base, handle, seconds)
                    status.usable_source_count += 1
                except BrowserClosed:
                    raise
                except BrowserError as problem:
                    status.add_error(f"@{handle} can't be read: {problem}")
    except LoginRequired as problem:
        status.login_required = True
        status.add_error(str(problem), "x_login_required")
    except BrowserError as problem:
        status.add_error(str(problem), "x_feed_unavailable" if executable else "x_browser_missing")
    status.item_count = len(items)
    return items, status


def _sign_in(executable: str, profile: str, base: str) -> None:
    url = f"{base}/login"
    has_window = os.environ.get("X_LOGIN_WITHOUT_WINDOW") != "1"
    with Browser(executable, profile, url if has_window else None) as browser:
        # Raises a browser error if no window could be opened.
        browser.send("Browser.getVersion")
        if not has_window:
            browser.send("Target.createTarget", url=url)
        deadline = time.monotonic() + SIGN_IN_TIMEOUT_SECONDS
        had_page = False
        with suppress(BrowserClosed):
            while time.monotonic() < deadline:
                targets = browser.send("Target.getTargets")["targetInfos"]
                pages = [target["url"] for target in targets if target["type"] == "page"]
                # On macOS the browser outlives its last window.
                if had_page and not pages:
                    break
                had_page = bool(pages)
                # The cookie alone proves nothing: it may be that of a revoked session.
                if any(_is_inside(page, base) for page in pages) and _has_session(browser, base):
                    return
                time.sleep(POLL_SECONDS)
    raise LoginRequired("The X sign-in was not completed. Connect X to try again.")


def _is_inside(url: str, base: str) -> bool:
    return url.startswith(f"{base}/") and not _SIGN_IN_PATH.match(urlsplit(url).path)


def _has_session(browser: Browser, base: str) -> bool:
    host = urlsplit(base).hostname
    return any(
        cookie["name"] == "auth_token" and cookie["domain"].lstrip(".") == host
        for cookie in browser.send("Storage.getCookies")["cookies"]
    )


def _read_account(browser: Browser, base: str, handle: str, seconds: float) -> List[Item]:
    if seconds <= 0:
        raise BrowserError("the accounts before it took all the time")
    deadline = time.monotonic() + seconds
    target = browser.send("Target.createTarget", url="about:blank")["targetId"]
    try:
        session = browser.send("Target.attachToTarget", targetId=target, flatten=True)["sessionId"]
        # The session was created in a visible browser, so keep that browser's user agent.
        agent = browser.send("Browser.getVersion")["userAgent"].replace("HeadlessChrome", "Chrome")
        browser.send("Emulation.setUserAgentOverride", session, userAgent=agent)
        failure = browser.send("Page.navigate", session, url=f"{base}/{handle}").get("errorText")
        if failure:
            raise BrowserError(failure)
        while time.monotonic() < deadline:
            page = _read_page(browser, session)
            if page.get("offersSignIn") or _SIGN_IN_PATH.match(page.get("path", "/loading")):
                raise LoginRequired()
            # Advertisements have no link with a time.
            posts = [post for post in page.get("posts", []) if post["url"] and post["text"].strip()]
            if posts:
                return [_to_item(post, base, handle) for post in posts]
            if page.get("notice"):
                raise BrowserError(one_line(page["notice"], MAX_TITLE_LENGTH))
            time.sleep(POLL_SECONDS)
        raise BrowserError(f"no posts appeared within {seconds:.0f} s")
    finally:
        with suppress(BrowserError):
            browser.send("Target.closeTarget", targetId=target)


def _read_page(browser: Browser, session: str) -> Dict[str, Any]:
    """Empty while the page is being replaced by another."""
    try:
        reply = browser.send("Runtime.evaluate", session, expression=_READ_PAGE, returnByValue=True)
    except BrowserClosed:
        raise
    except BrowserError:
        return {}
    return reply["result"].get("value") or {}


def _to_item(post: Dict[str, str], base: str, handle: str) -> Item:
    url = web_url(post["url"])
    path = urlsplit(url).path
    title = one_line(post["text"], MAX_TITLE_LENGTH)
    text = one_line(post["text"], MAX_SUMMARY_LENGTH)
    return make_item(
        path or title,
        source_id=f"x_{handle.lower()}",
        source_name=f"@{handle}",
        source_type="x_account",
        provider="browser",
        source_handle=handle,
        origin_url=f"{base}/{handle}",
        entry_id=path.rpartition("/")[2],
        entry_url=url,
        title=title,
        summary="" if text == title else text,
        # Not the account itself when the post is a repost.
        author=path.lstrip("/").partition("/")[0],
        published_at_utc=utc_time(post["time"]),
    )
