/*
 * Shows the bar at the top of the help center with the topics button, title, search field,
 * language choice and close button. It keeps no state of its own: the query, the topics panel and
 * the chosen language are read from or written to the navigation's view store, where the body and
 * the modal pick them up. Closing is left to the parent.
 */
import { CircleHelp, Menu, X } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { useStore } from '../../foundation/store';
import { IconButton, SelectField, TextField } from '../../foundation/ui';
import type { HelpLanguage } from '../manifest';
import type { HelpStrings } from '../strings';
import type { HelpNavigation } from './navigation';

interface HelpHeaderProps {
  navigation: HelpNavigation;
  strings: HelpStrings;
  /**
   * The language in use after resolving, which can differ from the one the user picked.
   */
  language: string;
  /**
   * Empty until the manifest has loaded. The selector appears from two languages on, so it stays
   * hidden until then.
   */
  languages: HelpLanguage[];
  onClose: () => void;
}

export function HelpHeader({ navigation, strings, language, languages, onClose }: HelpHeaderProps) {
  const { view } = navigation;
  const { query, areTopicsOpen } = useStore(view);
  const searchField = useRef<HTMLInputElement>(null);
  // Runs once on mount, so the user can type as soon as the help center opens, and later renders
  // don't pull the focus back.
  useEffect(() => searchField.current?.focus(), []);

  // The topics button is hidden on large screens, where the sidebar is permanently visible. On
  // smaller ones it toggles the overlay in `HelpBody`.
  return (
    <header className="flex h-14 shrink-0 items-center gap-3 border-b border-line ps-5 pe-3">
      <IconButton
        label={strings.toggleTopics}
        aria-expanded={areTopicsOpen}
        onClick={() => view.set({ areTopicsOpen: !areTopicsOpen })}
        className="lg:hidden"
      >
        <Menu size={16} />
      </IconButton>
      <h2 className="flex items-center gap-2 text-lg font-semibold max-sm:hidden lg:w-60">
        <CircleHelp size={18} aria-hidden className="text-accent" />
        {strings.helpCenter}
      </h2>
      <div className="relative flex-1">
        <TextField
          ref={searchField}
          label={strings.searchPlaceholder}
          labelHidden
          placeholder={strings.searchPlaceholder}
          value={query}
          onChange={(text) => view.set({ query: text })}
          className="[&_input]:pe-8"
        />
        {query && (
          <IconButton
            label={strings.clearSearch}
            size="small"
            onClick={() => {
              // An empty query removes this button, and the focus it held would be lost with it.
              // It is therefore moved to the search field, ready for a new query.
              view.set({ query: '' });
              searchField.current?.focus();
            }}
            className="absolute end-1 top-1"
          >
            <X size={14} />
          </IconButton>
        )}
      </div>
      {languages.length > 1 && (
        <SelectField
          label={strings.language}
          labelHidden
          title={strings.language}
          value={language}
          onChange={(chosenLanguage) => view.set({ chosenLanguage })}
          options={languages.map(({ code, nativeLabel }) => ({ value: code, label: nativeLabel }))}
          className="w-28 max-sm:hidden"
        />
      )}
      <IconButton label={strings.close} onClick={onClose}>
        <X size={16} />
      </IconButton>
    </header>
  );
}
