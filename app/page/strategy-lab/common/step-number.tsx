export function StepNumber({ step }: { step: number }) {
  return (
    <span
      aria-hidden
      className="grid size-5 shrink-0 place-items-center rounded-full bg-accent/12 text-xs font-semibold text-accent"
    >
      {step}
    </span>
  );
}
