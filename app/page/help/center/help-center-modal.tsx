/*
 * Opens the help center as a modal: loads the manifest, settles the language, and shows the header
 * with the body, a loading state or an error below it. The strings depend on the language alone,
 * so the header and the loading text are usable before the manifest arrives. The view state lives
 * in the navigation passed in, not in this component.
 */
import { useEffect } from 'react';
import { supportedLanguages, useI18n } from '../../foundation/i18n';
import { useStore } from '../../foundation/store';
import { Modal } from '../../foundation/ui';
import { loadHelpManifest } from '../loader';
import { resolveHelpLanguage } from '../manifest';
import { helpStringsFor } from '../strings';
import { HelpBody } from './help-body';
import { HelpHeader } from './help-header';
import { HelpErrorState, HelpLoadingState } from './load-states';
import type { HelpNavigation } from './navigation';
import { useLoaded } from './use-loaded';

interface HelpCenterModalProps {
  navigation: HelpNavigation;
  onClose: () => void;
}

export function HelpCenterModal({ navigation, onClose }: HelpCenterModalProps) {
  const workspaceLanguage = useI18n().language;
  const chosenLanguage = useStore(navigation.view, (view) => view.chosenLanguage);
  const {
    value: manifest,
    error,
    retry,
  } = useLoaded(loadHelpManifest, 'Unable to load help content.');

  // A language chosen inside the help center comes before the workspace language. This also runs
  // while the manifest is still loading and again once it is there, so the result may change when
  // the available languages become known.
  const language = resolveHelpLanguage(manifest, chosenLanguage ?? workspaceLanguage);
  const known = supportedLanguages.find(({ code }) => code === language);
  const listed = manifest?.languages.find(({ code }) => code === language);
  // Until the manifest has loaded, the direction comes from the app's own language list; after
  // that the manifest decides. A language without an entry is laid out left to right.
  const dir = (manifest ? listed?.dir : known?.textDir) ?? 'ltr';
  const content = manifest?.content[language];
  const strings = helpStringsFor(language);

  // In the capture phase, so that nothing behind the help center handles the same Escape.
  useEffect(() => {
    const closeOnEscape = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.preventDefault();
      // Also holds back listeners added later to the document itself, which `stopPropagation`
      // would still let run.
      event.stopImmediatePropagation();
      onClose();
    };
    document.addEventListener('keydown', closeOnEscape, true);
    // Removal needs the same function and the same capture flag. Without `true` the listener would
    // stay, and Escape would go on calling an outdated `onClose`.
    return () => document.removeEventListener('keydown', closeOnEscape, true);
  }, [onClose]);

  return (
    <Modal
      aria-label={strings.helpCenter}
      lang={language}
      dir={dir}
      style={{ fontFamily: known?.fontFamily }}
      onClose={onClose}
      className="h-[min(88dvh,920px)] w-[1180px]"
    >
      <HelpHeader
        navigation={navigation}
        strings={strings}
        language={language}
        onClose={onClose}
        languages={manifest?.languages ?? []}
      />
      {content && (
        <HelpBody navigation={navigation} strings={strings} language={language} content={content} />
      )}
      {error && <HelpErrorState strings={strings} message={error} onRetry={retry} />}
      {!manifest && !error && <HelpLoadingState label={strings.loading} />}
    </Modal>
  );
}
