import { Minus, MousePointer2, StickyNote, Trash2, TrendingUp } from 'lucide-react';
import { useI18n } from '../foundation/i18n';
import { IconButton } from '../foundation/ui';

export type DrawingTool = 'horizontal' | 'trendline' | 'note';

const drawingTools = [
  { tool: 'horizontal', icon: <Minus size={15} /> },
  { tool: 'trendline', icon: <TrendingUp size={15} /> },
  { tool: 'note', icon: <StickyNote size={15} /> },
] as const;

const divider = <span aria-hidden className="mx-0.5 h-4 w-px bg-line-strong" />;

interface DrawingToolbarProps {
  /** Null when the pointer is active. */
  activeTool: DrawingTool | null;
  /** Also true while a trendline has only its start point. */
  hasDrawings: boolean;
  hasPendingTrendline: boolean;
  disabled?: boolean;
  onToolChange: (tool: DrawingTool | null) => void;
  onClearDrawings: () => void;
}

/** Selects the drawing tool. The chart keeps the selection and the drawings. */
export function DrawingToolbar({
  activeTool,
  hasDrawings,
  hasPendingTrendline,
  disabled = false,
  onToolChange,
  onClearDrawings,
}: DrawingToolbarProps) {
  const { t } = useI18n();
  return (
    <div
      role="group"
      aria-label={t('watchlist.drawing.tools')}
      className="inline-flex items-center gap-0.5 rounded-sm border border-line-strong bg-float/90 p-0.5 shadow-float"
    >
      <IconButton
        label={t('watchlist.drawing.pointer')}
        size="small"
        aria-pressed={activeTool === null}
        disabled={disabled}
        onClick={() => onToolChange(null)}
      >
        <MousePointer2 size={14} />
      </IconButton>
      {divider}
      {drawingTools.map(({ tool, icon }) => {
        const awaitsEnd = tool === 'trendline' && hasPendingTrendline;
        return (
          <IconButton
            key={tool}
            label={t(awaitsEnd ? 'watchlist.drawing.trendlineEnd' : `watchlist.drawing.${tool}`)}
            size="small"
            aria-pressed={activeTool === tool}
            disabled={disabled}
            onClick={() => onToolChange(activeTool === tool ? null : tool)}
            className="aria-pressed:bg-accent! aria-pressed:text-on-accent!"
          >
            {icon}
          </IconButton>
        );
      })}
      {divider}
      <IconButton
        label={t('watchlist.drawing.clear')}
        size="small"
        disabled={disabled || !hasDrawings}
        onClick={onClearDrawings}
        className="hover:bg-loss/12! hover:text-loss!"
      >
        <Trash2 size={14} />
      </IconButton>
    </div>
  );
}
