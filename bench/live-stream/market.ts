/** The market in the middle of a Wednesday's session, whatever the real time. */
import { startMarketFeedStandIn } from '../../stand-ins/market-feed';

const shiftMs = Date.parse('2026-03-04T15:30:00Z') - Date.now();
const feed = await startMarketFeedStandIn({ now: () => Date.now() + shiftMs });
process.send!(feed.environment);
process.once('disconnect', () => void feed.stop().then(() => process.exit(0)));
