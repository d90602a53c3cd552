@node "%~dp0claude" %*
