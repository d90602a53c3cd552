import { lazy, Suspense, type ComponentType } from 'react';
import { useI18n } from '../i18n';
import { createLogger } from '../logger';

const logger = createLogger('LazyPanel');

function LoadFailure() {
  const { t } = useI18n();
  return (
    <p role="alert" className="lang-text p-3 text-center text-sm text-loss">
      {t('common.panelLoadFailed')}
    </p>
  );
}

/**
 * Returns a panel whose code is a chunk of its own, loaded when it first renders. A chunk that
 * fails to load shows an error in its place, and the rest of the screen keeps running.
 */
export function lazyPanel<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  /** Styles an empty box that holds the panel's place meanwhile. */
  placeholderClassName?: string,
): ComponentType<Props> {
  const Panel = lazy<ComponentType<Props>>(async () => {
    try {
      return { default: await load() };
    } catch (error) {
      logger.error('Failed to load a panel:', error);
      return { default: LoadFailure };
    }
  });
  return function LazyPanel(props) {
    return (
      <Suspense fallback={placeholderClassName && <div className={placeholderClassName} />}>
        <Panel {...props} />
      </Suspense>
    );
  };
}
