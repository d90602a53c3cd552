"""The parts of `aggregate_feeds.py`."""
