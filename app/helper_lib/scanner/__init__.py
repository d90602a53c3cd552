"""The opportunity scanner and the market overview. docs/areas/scanner.md states the rules."""
