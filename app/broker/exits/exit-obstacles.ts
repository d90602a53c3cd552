import { AppError } from '../../shared/errors';
import type { ExitObstacle } from '../../shared/position-exits';

const texts: Record<ExitObstacle, string> = {
  noPosition: 'There is no position to close any more.',
  alreadyExiting: 'Earlier orders close this position already.',
  ordersWaiting:
    'Other orders at the broker close this position already. Only a market order can take their place, while the market is open.',
  cancelFailed: 'The exits that wait at the broker could not be cancelled or reduced.',
  otherAccount: 'Orders now go to another account.',
  sentBefore: 'Another window has sent this order.',
  signalUsed: 'This signal has led to an order already.',
  tooSoon: 'The strategy has sent another order in this symbol less than a minute ago.',
  notActive: 'The strategy is paused or deleted.',
  signalUnknown: "The strategy's signal isn't known any more.",
  unavailable: "The broker can't be reached.",
};

const passing: readonly ExitObstacle[] = ['unavailable', 'cancelFailed', 'otherAccount', 'tooSoon'];

/** The exit has certainly not been sent. */
export class ExitObstacleError extends AppError {
  override name = 'ExitObstacleError';
  readonly canRetry: boolean;

  constructor(
    readonly obstacle: ExitObstacle,
    { message = texts[obstacle], canRetry = passing.includes(obstacle) } = {},
  ) {
    super(message);
    this.canRetry = canRetry;
  }
}
