import { lazy, Suspense, type ComponentType } from 'react';
import { Spinner } from '../foundation/ui';

/** Returns a screen whose code is a chunk of its own, with a spinner while that loads. */
export function lazyScreen(load: () => Promise<ComponentType>): ComponentType {
  const Screen = lazy(async () => ({ default: await load() }));
  const fallback = (
    <div className="grid min-h-full place-items-center">
      <Spinner />
    </div>
  );
  return function LazyScreen() {
    return (
      <Suspense fallback={fallback}>
        <Screen />
      </Suspense>
    );
  };
}
