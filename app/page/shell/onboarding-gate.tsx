import { lazy, useState, type ReactNode } from 'react';
import { beginsWithOnboarding, completeOnboarding } from '../foundation/onboarding';

const OnboardingRoot = lazy(async () => ({
  default: (await import('../onboarding')).OnboardingRoot,
}));

/** Shows the first-run wizard in place of its children until the user has completed it. */
export function OnboardingGate({ children }: { children: ReactNode }) {
  const [showsWizard, setShowsWizard] = useState(beginsWithOnboarding);
  if (!showsWizard) return children;

  async function complete(): Promise<void> {
    await completeOnboarding();
    setShowsWizard(false);
  }

  // No Suspense boundary: React keeps a fallback up for 300 ms, far longer than the load takes.
  return <OnboardingRoot onComplete={() => void complete()} />;
}
