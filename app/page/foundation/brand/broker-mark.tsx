import { FlaskConical } from 'lucide-react';
import type { BrokerId } from '../../../shared/broker-records';

const brokerMarkAssets = {
  ib: { src: '/interactive-brokers-mark.svg', label: 'Interactive Brokers', scale: 1.05 },
  alpaca: { src: '/alpaca-mark.svg', label: 'Alpaca', scale: 0.95 },
};

interface BrokerLogoImageProps {
  src: string;
  label: string;
  size: number;
  /** Evens out marks that look larger or smaller than their box. */
  scale: number;
}

function BrokerLogoImage({ src, label, size, scale }: BrokerLogoImageProps) {
  const side = Math.round(size * scale);
  return (
    <span className="grid shrink-0 place-items-center" style={{ width: size, height: size }}>
      <img
        src={src}
        alt={label}
        width={side}
        height={side}
        draggable={false}
        style={{ maxWidth: size, maxHeight: size }}
      />
    </span>
  );
}

/** A broker's mark in a square of `size` pixels. */
export function BrokerMark({ broker, size = 64 }: { broker: BrokerId; size?: number }) {
  if (broker !== 'simulation') return <BrokerLogoImage {...brokerMarkAssets[broker]} size={size} />;
  return (
    <span
      className="grid shrink-0 place-items-center rounded-[25%] border border-accent/30 bg-accent/12 text-accent"
      style={{ width: size, height: size }}
    >
      <FlaskConical size={size * 0.55} strokeWidth={1.75} />
    </span>
  );
}
