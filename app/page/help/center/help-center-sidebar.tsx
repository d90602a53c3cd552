/*
 * Draws the topic list: a home row, then one collapsible group of articles per section. The
 * current article and section come in as ids from the parent, while each group keeps its own
 * expanded state. Clicks on articles and on the home row are reported through the callbacks, and
 * the highlight moves when new ids come back.
 */
import { BookOpen, ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { classNames } from '../../foundation/ui';
import type { HelpArticleMeta, HelpContent, HelpSection } from '../manifest';
import type { HelpStrings } from '../strings';
import { ForwardChevron, SectionIcon } from './icons';

/**
 * The highlight is tied to `aria-current`, so setting that attribute both informs screen readers
 * and colours the row.
 */
const row =
  'flex w-full items-center gap-2.5 rounded-sm px-2.5 py-1.5 text-start transition-colors hover:bg-white/6 aria-[current=page]:bg-accent/12 aria-[current=page]:text-accent';

interface SidebarProps {
  content: HelpContent;
  strings: HelpStrings;
  /**
   * Undefined when no article is open, and then the home row is marked as the current page.
   */
  currentArticleId: string | undefined;
  currentSectionId: string | undefined;
  onOpenArticle: (article: HelpArticleMeta) => void;
  onGoHome: () => void;
}

export function HelpCenterSidebar(props: SidebarProps) {
  const { content, strings, currentArticleId, onGoHome } = props;
  // The section id is the key, so a group stays open when content with the same ids replaces the
  // current one, as after a change of language.
  return (
    <nav className="w-67 shrink-0 space-y-1 overflow-y-auto border-e border-line bg-page p-3 text-soft">
      <button
        type="button"
        aria-current={currentArticleId ? undefined : 'page'}
        onClick={onGoHome}
        className={classNames(row, 'font-medium')}
      >
        <BookOpen size={16} aria-hidden />
        {strings.helpHome}
      </button>
      {content.sections.map((section) => (
        <SidebarSection key={section.id} {...props} section={section} />
      ))}
    </nav>
  );
}

/** Expands when it becomes the current section, and is collapsed only by the user. */
function SidebarSection(props: SidebarProps & { section: HelpSection }) {
  const { section, currentArticleId, currentSectionId, onOpenArticle } = props;
  const isCurrent = section.id === currentSectionId;
  // Remembers the value from the previous render, so that the block below reacts to the change and
  // not to the state itself. Otherwise the user couldn't collapse the current section.
  const [wasCurrent, setWasCurrent] = useState(isCurrent);
  const [isExpanded, setExpanded] = useState(isCurrent);
  // Sets state during rendering, so React renders again before the browser paints and the group
  // doesn't flash closed. `wasCurrent` must be updated here, or the condition would stay true and
  // the rendering would loop. On a move from section A to B, A only records false and stays open,
  // while B records true and expands.
  if (isCurrent !== wasCurrent) {
    setWasCurrent(isCurrent);
    if (isCurrent) setExpanded(true);
  }

  // The articles of a collapsed section aren't rendered at all, so keyboard focus can't reach
  // them.
  return (
    <div>
      <button
        type="button"
        aria-expanded={isExpanded}
        onClick={() => setExpanded(!isExpanded)}
        className={classNames(row, 'font-medium', isCurrent && 'text-ink')}
      >
        <SectionIcon name={section.icon} />
        <span className="flex-1 truncate">{section.label}</span>
        {isExpanded ? (
          <ChevronDown size={14} aria-hidden className="text-muted" />
        ) : (
          <ForwardChevron />
        )}
      </button>
      {isExpanded && (
        <ul className="ms-4.5 mt-0.5 border-s border-line-strong ps-2">
          {section.articles.map((article) => (
            <li key={article.id}>
              <button
                type="button"
                aria-current={article.id === currentArticleId ? 'page' : undefined}
                onClick={() => onOpenArticle(article)}
                className={row}
              >
                {article.title}
              </button>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
