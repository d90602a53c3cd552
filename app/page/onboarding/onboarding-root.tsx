import { OnboardingFlow } from './onboarding-flow';
import { OnboardingPersistenceProvider } from './persistence-provider';

/** The first-run wizard. Fills the window, and runs before sign-in. */
export function OnboardingRoot({ onComplete }: { onComplete: () => void }) {
  return (
    <OnboardingPersistenceProvider>
      <div className="fixed inset-0 flex flex-col overflow-clip bg-black">
        <OnboardingFlow onComplete={onComplete} />
      </div>
    </OnboardingPersistenceProvider>
  );
}
