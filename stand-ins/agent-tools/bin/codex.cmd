@node "%~dp0codex" %*
