@node "%~dp0claude" %*
