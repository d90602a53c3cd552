@node "%~dp0agy" %*
