"""Valuation ratios and analyst opinions, from IB's report and from Yahoo Finance."""

# Both sources count their consensus this way.
RATING_SCALE = "1 = strong buy, 5 = strong sell"
