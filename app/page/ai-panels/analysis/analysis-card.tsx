import {
  Activity,
  Crosshair,
  Gauge,
  Globe,
  Layers,
  MessageCircleQuestion,
  ShieldAlert,
} from 'lucide-react';
import type { ReactNode } from 'react';
import { useI18n } from '../../foundation/i18n';
import { classNames, SkeletonBar, toneText, type Tone } from '../../foundation/ui';

/** Each section's icon, and its width in the grid of two or three columns. */
const sections = {
  momentum: { Icon: Activity, span: '' },
  risk: { Icon: ShieldAlert, span: '' },
  confidence: { Icon: Gauge, span: 'md:col-span-2 lg:col-span-1' },
  keyLevels: { Icon: Layers, span: 'md:col-span-2' },
  tradeIdea: { Icon: Crosshair, span: 'md:col-span-2 lg:col-span-1' },
  marketContext: { Icon: Globe, span: 'md:col-span-2' },
  followUps: { Icon: MessageCircleQuestion, span: 'md:col-span-2 lg:col-span-1' },
};

type Section = keyof typeof sections;

interface AnalysisCardProps {
  section: Section;
  tone: Tone;
  /** Tints the whole card in the tone, not only its icon. */
  tinted?: boolean;
  /** At the end of the title row. */
  aside?: ReactNode;
  children: ReactNode;
}

export function AnalysisCard({ section, tone, tinted, aside, children }: AnalysisCardProps) {
  const { t } = useI18n();
  const { Icon, span } = sections[section];
  const title = t(`stockAnalysis.section.${section}`);
  return (
    <section
      aria-label={title}
      className={classNames(
        'flex min-w-0 flex-col gap-3 rounded-md border bg-raised/50 p-4',
        tinted ? 'border-current/30 bg-linear-to-b from-current/8 to-transparent' : 'border-line',
        toneText[tone],
        span,
      )}
    >
      <div className="flex min-h-6 flex-wrap items-center gap-2">
        <Icon size={15} aria-hidden />
        <h3 className="me-auto font-semibold text-ink">{title}</h3>
        {aside}
      </div>
      <div className="flex flex-1 flex-col gap-2 text-ink">{children}</div>
    </section>
  );
}

/** The cards while there is no brief. */
export function SkeletonCards({ loading }: { loading: boolean }) {
  const names = (Object.keys(sections) as Section[]).filter((name) => name !== 'followUps');
  return names.map((section) => (
    <AnalysisCard key={section} section={section} tone="closed">
      {['w-2/3', 'w-full', 'w-5/6', 'w-4/6'].map((width) => (
        <SkeletonBar key={width} className={classNames(width, !loading && 'animate-none!')} />
      ))}
    </AnalysisCard>
  ));
}
