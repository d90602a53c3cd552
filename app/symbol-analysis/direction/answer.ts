/** Parses and validates a model's prediction. */
import { listOf, number, objectOf, oneOf, text } from '../../shared/answer-schema';
import {
  DIRECTION_VERDICTS,
  type DirectionPredictionReply,
  type DirectionVerdict,
} from '../../shared/direction-predictions';
import { AppError } from '../../shared/errors';
import { findJsonRecord } from '../../shared/json';
import { isRecord, readText, toFiniteNumberOrNull } from '../../shared/value-readers';

/**
 * `readPrediction` applies the limit of two evidence lines again, so change both together.
 */
export const predictionSchema = objectOf({
  verdict: oneOf(DIRECTION_VERDICTS),
  probabilities: objectOf({ upFirst: number, downFirst: number, noEdge: number }),
  summaryText: text,
  evidenceLines: { ...listOf(text), maxItems: 2 },
});

export type Prediction = Pick<
  DirectionPredictionReply,
  'verdict' | 'probabilities' | 'summaryText' | 'evidenceLines'
>;
type Probabilities = Prediction['probabilities'];

/**
 * The status is 502 since the fault lies in the provider's answer, not in the user's request.
 */
const toError = (message: string, details: string) =>
  new AppError(message, { details, httpStatus: 502 });

export function parseAnswer(text: string): Record<string, unknown> {
  const answer = findJsonRecord(text);
  if (answer) return answer;
  throw toError('Provider returned malformed JSON', text.slice(0, 800));
}

/**
 * Checks the verdict, then the summary, then the odds, and throws at the first that is invalid.
 * Only `insufficient_data` is taken from the model as stated. Any other known verdict is replaced
 * by the one that the odds imply, so verdict and percentages can't contradict each other.
 */
export function readPrediction(answer: Record<string, unknown>): Prediction {
  const stated = readText(answer['verdict']).trim().toLowerCase();
  const verdict = DIRECTION_VERDICTS.find((known) => known === stated);
  if (!verdict) {
    const details = `Unsupported verdict: ${stated || 'missing'}`;
    throw toError('Provider returned invalid verdict', details);
  }
  // Going through `readTexts` trims the summary and turns a blank or non-text one into undefined.
  const [summaryText] = readTexts([answer['summaryText']]);
  if (!summaryText) throw toError('Provider returned invalid summary', 'summaryText is required');
  // The odds are read even for `insufficient_data`, so invalid ones are rejected there too,
  // although their values are then dropped.
  const odds = readOdds(answer['probabilities']);
  // Blank lines are removed before the cut, so they don't take the place of real evidence.
  const evidenceLines = readTexts(answer['evidenceLines']).slice(0, 2);
  return verdict === 'insufficient_data'
    ? { verdict, probabilities: noEdgeProbabilities, summaryText, evidenceLines }
    : { verdict: toVerdict(odds), probabilities: toPercentages(odds), summaryText, evidenceLines };
}

/**
 * Predictions without enough data share this one object, so callers must not change it.
 */
export const noEdgeProbabilities: Probabilities = { upFirst: 0, downFirst: 0, noEdge: 100 };

function readTexts(values: unknown): string[] {
  if (!Array.isArray(values)) return [];
  return values.flatMap((value) => (typeof value === 'string' && value.trim()) || []);
}

function readOdds(value: unknown): Probabilities {
  const message = 'Provider returned invalid probabilities';
  if (!isRecord(value)) throw toError(message, 'probabilities object is required');
  const read = (name: keyof Probabilities) => {
    // Null counts as 0, but a missing field is an error.
    const number = value[name] === null ? 0 : toFiniteNumberOrNull(value[name]);
    if (number !== null && number >= 0) return number;
    throw toError(message, `${name} must be a non-negative number`);
  };
  const odds = { upFirst: read('upFirst'), downFirst: read('downFirst'), noEdge: read('noEdge') };
  // A sum of 0 would make `toPercentages` divide by zero.
  if (odds.upFirst + odds.downFirst + odds.noEdge > 0) return odds;
  throw toError(message, 'probabilities must sum to a positive number');
}

/** Uses the unrounded odds, since rounding could turn equal ones into a direction. */
function toVerdict({ upFirst, downFirst, noEdge }: Probabilities): DirectionVerdict {
  // A direction must beat both others. Odds of 45.5, 45.5 and 9 give `no_edge` because the
  // directions tie, and 50, 0 and 50 because `noEdge` wins a tie with the leader.
  if (upFirst === downFirst || noEdge >= Math.max(upFirst, downFirst)) return 'no_edge';
  return upFirst > downFirst ? 'up_first' : 'down_first';
}

/** Returns integer percentages that sum to 100, using the largest-remainder method. */
function toPercentages({ upFirst, downFirst, noEdge }: Probabilities): Probabilities {
  const total = upFirst + downFirst + noEdge;
  // `noEdge` comes first, since the first of equal remainders is rounded up.
  const shares = [noEdge, upFirst, downFirst].map((odds) => (odds / total) * 100);
  const whole = shares.map(Math.floor);
  // The index is kept because sorting moves the remainders away from their shares.
  const remainders = shares.map((share, index) => ({ index, left: share - whole[index]! }));
  // Odds of 1, 2 and 3 make the shares 50, 16.67 and 33.33. Rounded down they sum to 99, so one
  // point is missing, and `upFirst` gets it for the largest remainder: 17, 33 and 50.
  const missing = 100 - whole.reduce((sum, share) => sum + share, 0);
  for (const { index } of remainders.sort((a, b) => b.left - a.left).slice(0, missing)) {
    whole[index]! += 1;
  }
  const [none = 0, up = 0, down = 0] = whole;
  return { upFirst: up, downFirst: down, noEdge: none };
}
