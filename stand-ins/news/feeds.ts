/** RSS and Atom feeds, each with the quirks of a real publisher. */
import { Router } from 'express';
import type { Market } from '../market-feed';
import { escapeHtml, renderPage } from '../web-page';
import { writeStories, type Story } from './stories';

/**
 * The name is the feed's title. Each story arrives with its complete link, so a renderer needs to
 * know nothing of hosts or routes.
 */
type Render = (name: string, stories: (Story & { url: string })[]) => string;

/**
 * Escapes twice on purpose: first the text for the HTML paragraph, then the paragraph for the XML
 * around it. A feed reader undoes the outer layer and is left with valid HTML.
 */
const html = (text: string) => escapeHtml(`<p>${escapeHtml(text)}</p>`);

/**
 * Takes what differs between the RSS publishers and returns their renderer. The prefix goes before
 * the XML declaration, where a byte-order mark has to be.
 */
const rss =
  (renderDetails: (story: Story) => string, prefix = ''): Render =>
  (name, stories) => {
    const items = stories.map(
      (story) =>
        `<item><title>${escapeHtml(story.title)}</title><link>${story.url}</link>` +
        `<guid isPermaLink="false">story-${story.id}</guid><category>${story.symbol}</category>` +
        `${renderDetails(story)}</item>`,
    );
    return `${prefix}<?xml version="1.0" encoding="UTF-8"?><rss version="2.0"><channel><title>${name}</title>${items.join('\n')}</channel></rss>`;
  };

const atom: Render = (name, stories) => {
  const entries = stories.map(
    ({ id, title, summary, url, publishedAt }) =>
      `<entry><title>${escapeHtml(title)}</title><link rel="alternate" href="${url}"/>` +
      `<id>urn:demo:${id}</id><updated>${publishedAt.toISOString()}</updated>` +
      `<summary type="html">${html(summary)}</summary></entry>`,
  );
  return `<?xml version="1.0" encoding="UTF-8"?><feed xmlns="http://www.w3.org/2005/Atom"><title>${name}</title>${entries.join('\n')}</feed>`;
};

/**
 * The formatted date is inserted without escaping, which lets a publisher wrap it in CDATA.
 */
const withSummary = (formatDate: (date: Date) => string) => (story: Story) =>
  `<description>${html(story.summary)}</description><pubDate>${formatDate(story.publishedAt)}</pubDate>`;

/**
 * Keys become part of the feed and story paths, and names go into the XML unescaped, so both
 * should stay free of special characters.
 */
const publishers = {
  markets: {
    name: 'Demo Markets',
    symbols: ['SPY', 'QQQ', 'JPM', 'BA', 'DIS', 'CVX'],
    render: rss(withSummary((date) => date.toUTCString())),
  },
  // No description, and an ISO date inside RSS.
  tech: {
    name: 'Demo Tech',
    symbols: ['AAPL', 'MSFT', 'META', 'AMZN', 'GOOGL', 'NFLX'],
    render: rss(({ publishedAt }) => `<pubDate>${publishedAt.toISOString()}</pubDate>`),
  },
  // A date without a time zone.
  chips: {
    name: 'Demo Chips',
    symbols: ['NVDA', 'AMD', 'AVGO', 'INTC', 'MU', 'QCOM'],
    render: rss(withSummary((date) => date.toISOString().slice(0, 19).replace('T', ' '))),
  },
  // A byte-order mark, and a date in CDATA surrounded by spaces.
  consumer: {
    name: 'Demo Consumer',
    symbols: ['TSLA', 'F', 'NKE', 'KO', 'COST', 'MCD'],
    render: rss(
      withSummary((date) => ` <![CDATA[${date.toUTCString()}]]> `),
      '\uFEFF',
    ),
  },
  crypto: { name: 'Demo Crypto', symbols: ['BTC-USD', 'ETH-USD', 'COIN'], render: atom },
};

/**
 * Built from the same keys as the routes below, so a new publisher appears in both.
 */
export const FEED_PATHS = Object.keys(publishers).map((id) => `/feeds/${id}`);

export function feedRoutes(market: Market, now: () => number): Router {
  const router = Router();
  for (const [id, { name, symbols, render }] of Object.entries(publishers)) {
    router.get(`/feeds/${id}`, (request, reply) => {
      // Only agents that introduce themselves as a browser get the feed. A missing header is
      // refused as well.
      if (!request.get('User-Agent')?.startsWith('Mozilla/')) {
        reply.status(403).send(renderPage('Access denied', ''));
        return;
      }
      // Written anew for each request, so the feed moves on with the clock. Links repeat the host
      // the client asked for, as the port is not known here.
      const stories = writeStories(market, name, symbols, now()).map((story) => ({
        ...story,
        url: `http://${request.get('Host')}/stories/${id}/${story.id}`,
      }));
      reply.type('xml').send(render(name, stories));
    });
  }
  // Answers the links of feed stories and of X posts alike. The parameters are ignored, so any id
  // leads to the same page.
  router.get(['/stories/:publisher/:id', '/:handle/status/:id'], (_request, reply) => {
    reply.send(renderPage('Demo news', '<p>A real publisher would show the whole story here.</p>'));
  });
  return router;
}
