/** A client of the copilot's two streams, and an agent that follows a script. */
import path from 'node:path';
import { createToolCallMarkers } from '../../app/copilot/turns/stream-markers';
import type { CopilotStreamEvent } from '../../app/shared/copilot-messages';

export const scriptedClaudeEnv = {
  QELT_CLAUDE_CODE_CLI: path.join(import.meta.dirname, 'scripted-claude.js'),
};

/** On a busy machine, the server may close an idle socket just when a large request reuses it. */
export const noKeepAlive = { Connection: 'close' };

type Step =
  /**
   * `$PID` and `$NOW` are replaced by the agent's process id and its clock in ms, `$HISTORY` by the
   * conversation history in its prompt.
   */
  | { say: string }
  /** Calls a route below the lab's address that the prompt names, as an agent's shell would. */
  | { post: string; body: object }
  | { pauseMs: number };

/** A request that makes the scripted agent run these steps. */
export const script = (...steps: Step[]) => ({
  provider: 'claude',
  message: `SCRIPT ${JSON.stringify(steps)}`,
});

interface ToolCall {
  name: string;
  arguments: object;
}

/** A tool block with another turn's key, as it may appear on a web page. */
export function quoteToolBlock(turnKey: string, ...toolCalls: ToolCall[]): string {
  const { begin, end } = createToolCallMarkers(turnKey);
  return `${begin}${JSON.stringify({ toolCalls })}${end}`;
}

/** The scripted agent replaces `TURN` with its turn's key. */
export const toolBlock = (...toolCalls: ToolCall[]) => quoteToolBlock('TURN', ...toolCalls);

/** A watchlist of this many symbols, with AAPL first and selected, and a full chart. */
export function makeContext(symbolCount = 3) {
  const symbols = ['AAPL', 'NVDA', ...Array.from({ length: symbolCount - 2 }, (_, n) => `S${n}`)];
  const bars = Array.from({ length: 160 }, (_, minute) => ({
    date: new Date(Date.UTC(2026, 2, 2, 15, minute)).toISOString(),
    open: 187.1,
    high: 187.45,
    low: 186.92,
    close: 187.2,
    volume: 12_000 + minute,
  }));
  return {
    selectedSymbol: 'AAPL',
    chart: { barSize: '1 min', visibleBars: bars, recentBars: bars.slice(-120) },
    watchlist: symbols.map((symbol) => ({
      symbol,
      lastPrice: 187.2,
      previousClose: 190,
      change: -2.8,
      changePercent: -1.47,
      volume: 31_000_000,
      lastUpdate: bars[0]?.date,
      status: 'streaming',
    })),
    portfolio: { broker: 'simulation', netLiquidation: 100_000, dailyPnL: -28 },
    positions: [{ symbol: 'AAPL', quantity: 10, averageCost: 180, marketValue: 1872 }],
    news: { items: [{ title: 'A stale story' }] },
  };
}

interface AskOptions<Event> {
  route?: 'messages-stream' | 'analyze-stock';
  onEvent?: (event: Event) => void;
  signal?: AbortSignal;
}

/** Reads a stream to its end. `text` is what the user saw, `last` the final event. */
export async function askCopilot<Event extends { type: string } = CopilotStreamEvent>(
  serverUrl: string,
  body: object,
  { route = 'messages-stream', onEvent, signal }: AskOptions<Event> = {},
) {
  const reply = await fetch(`${serverUrl}/api/watchlist-copilot/${route}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...noKeepAlive },
    body: JSON.stringify({ context: makeContext(), ...body }),
    signal,
  });
  if (!reply.ok || !reply.body) throw new Error(`${reply.status} ${await reply.text()}`);
  const events: Event[] = [];
  let rest = '';
  for await (const chunk of reply.body.pipeThrough(new TextDecoderStream())) {
    const lines = (rest + chunk).split('\n\n');
    rest = lines.pop() ?? '';
    for (const line of lines) {
      const event = JSON.parse(line.replace(/^data: /, '')) as Event;
      events.push(event);
      onEvent?.(event);
    }
  }
  const pieces = (events as { type: string; content?: string }[])
    .filter(({ type }) => type === 'assistant_delta')
    .map(({ content }) => content);
  return { events, pieces, text: pieces.join(''), last: events.at(-1) };
}
