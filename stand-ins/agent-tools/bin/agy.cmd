@node "%~dp0agy" %*
