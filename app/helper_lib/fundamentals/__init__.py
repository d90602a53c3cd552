"""Valuation ratios and analyst opinions, from IB's report and from Yahoo Finance."""

# Both sources use this scale for the analyst consensus.
RATING_SCALE = "1 = strong buy, 5 = strong sell"
