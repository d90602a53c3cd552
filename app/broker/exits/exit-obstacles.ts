import { codedText, type CodedText } from '../../shared/coded-texts';
import { AppError } from '../../shared/errors';
import type { ExitObstacle } from '../../shared/position-exits';

const texts: Record<ExitObstacle, CodedText> = {
  noPosition: codedText('NO_POSITION_LEFT'),
  alreadyExiting: codedText('ALREADY_EXITING'),
  ordersWaiting: codedText('EXITS_IN_THE_WAY'),
  cancelFailed: codedText('EXITS_NOT_CANCELLED'),
  ordersAgainst: codedText('ALPACA_WASH_TRADE'),
  otherAccount: codedText('OTHER_ACCOUNT'),
  sentBefore: codedText('ORDER_SENT_BEFORE'),
  signalUsed: codedText('SIGNAL_USED'),
  tooSoon: codedText('ORDER_TOO_SOON'),
  notActive: codedText('STRATEGY_NOT_ACTIVE'),
  signalUnknown: codedText('SIGNAL_UNKNOWN'),
  unavailable: codedText('BROKER_UNAVAILABLE'),
};

const passing: readonly ExitObstacle[] = [
  ...(['unavailable', 'cancelFailed', 'ordersAgainst', 'otherAccount', 'tooSoon'] as const),
];

/** The exit has certainly not been sent. */
export class ExitObstacleError extends AppError {
  override name = 'ExitObstacleError';
  readonly canRetry: boolean;

  constructor(readonly obstacle: ExitObstacle) {
    super(texts[obstacle]);
    this.canRetry = passing.includes(obstacle);
  }
}
