import { useEffect, useState, type ComponentType } from 'react';
import { useI18n } from '../i18n';
import { createLogger } from '../logger';

const logger = createLogger('LazyPanel');

function LoadFailure() {
  const { t } = useI18n();
  return (
    // Sticky, because a dialog's place is below the screen.
    <p role="alert" className="lang-text sticky bottom-0 bg-page p-3 text-center text-sm text-loss">
      {t('common.panelLoadFailed')}
    </p>
  );
}

/**
 * Returns a panel or screen whose code is a chunk of its own, loaded when it first renders. A chunk
 * that fails to load shows an error in its place, and the rest of the page keeps running.
 * Suspense isn't used, because React holds its content back until 300 ms after the fallback.
 */
export function lazyPanel<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  /** The class of a placeholder shown while the panel loads. */
  placeholderClassName?: string,
): ComponentType<Props> {
  let loading: Promise<ComponentType<Props>> | undefined;
  let loaded: ComponentType<Props> | undefined;

  async function loadPanel(): Promise<ComponentType<Props>> {
    try {
      loaded = await load();
    } catch (error) {
      logger.error('Failed to load a panel:', error);
      loaded = LoadFailure;
    }
    return loaded;
  }
  const loadOnce = () => (loading ??= loadPanel());

  return function LazyPanel(props) {
    const [Panel, setPanel] = useState(() => loaded);
    useEffect(() => {
      void loadOnce().then((panel) => setPanel(() => panel));
    }, []);
    if (Panel) return <Panel {...props} />;
    return placeholderClassName && <div className={placeholderClassName} />;
  };
}
