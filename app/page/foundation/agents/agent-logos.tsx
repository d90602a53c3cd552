import type { ReactNode } from 'react';
import type { AiProviderId } from '../../../shared/ai-providers';

export const agentBrandColors: Record<AiProviderId, string> = {
  claude: '#d97757',
  codex: '#8b5cf6',
  gemini: '#62a8ff',
};

/** The rays of a starburst on a 24×24 grid: angle in degrees, length, and width at the middle. */
const rays = [
  [4, 9.6, 2],
  [31, 8.3, 2.3],
  [62, 9.9, 1.9],
  [92, 8.7, 2.3],
  [121, 9.7, 2],
  [148, 8.2, 2.1],
  [183, 9.8, 2],
  [209, 8.6, 2.3],
  [241, 9.9, 1.9],
  [274, 8.9, 2.1],
  [301, 9.5, 2.1],
  [329, 8.4, 2],
] as const;

const burst = rays
  .map(([angle, length, width]) => {
    const point = (distance: number, side: number) => {
      const turn = (angle * Math.PI) / 180;
      const x = 12 + distance * Math.cos(turn) - side * Math.sin(turn);
      const y = 12 + distance * Math.sin(turn) + side * Math.cos(turn);
      return `${x.toFixed(2)} ${y.toFixed(2)}`;
    };
    const half = width / 2;
    return `M${point(0, -half)}L${point(length, -half * 0.55)}L${point(length + 0.4, 0)}L${point(length, half * 0.55)}L${point(0, half)}Z`;
  })
  .join('');

const marks: Record<AiProviderId, ReactNode> = {
  claude: <path d={burst} />,
  // One strand of the knot, turned six times around its middle.
  codex: [0, 60, 120, 180, 240, 300].map((turn) => (
    <path
      key={turn}
      transform={`rotate(${turn} 12 12)`}
      d="M14.7 9.2 12 7.6V5.1a3.1 3.1 0 0 1 4.65-2.7l2.6 1.5a3.1 3.1 0 0 1 1.3 4"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.5"
      strokeLinejoin="round"
    />
  )),
  gemini: (
    <>
      <path d="M12 2.5Q12.9 10.1 20.5 11 12.9 11.9 12 19.5 11.1 11.9 3.5 11 11.1 10.1 12 2.5Z" />
      <path
        d="M18.6 15.3Q18.96 18.34 22 18.7 18.96 19.06 18.6 22.1 18.24 19.06 15.2 18.7 18.24 18.34 18.6 15.3Z"
        fill="#2dd4bf"
        fillOpacity="0.78"
      />
    </>
  ),
};

interface AgentLogoProps {
  agent: AiProviderId;
  /** Pixels. */
  size?: number;
}

/** Decorative: it is shown beside the tool's name, so screen readers skip it. */
export function AgentLogo({ agent, size = 64 }: AgentLogoProps) {
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="currentColor"
      style={{ color: agentBrandColors[agent] }}
      aria-hidden
      className="shrink-0"
    >
      {marks[agent]}
    </svg>
  );
}
