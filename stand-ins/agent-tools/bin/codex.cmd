@node "%~dp0codex" %*
