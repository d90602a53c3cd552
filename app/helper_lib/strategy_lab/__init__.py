"""What the strategy lab's backtest and live evaluator share."""
