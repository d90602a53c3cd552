export function LogoMark({ size = 28 }: { size?: number }) {
  return <img src="/favicon.svg" alt="" width={size} height={size} className="shrink-0" />;
}

export function Wordmark({ className = 'text-xl' }: { className?: string }) {
  return (
    <span dir="ltr" className={`font-bold tracking-tight ${className}`}>
      Nim
      <span className="bg-linear-to-b from-[#4df5ae] to-accent bg-clip-text text-transparent">
        brel
      </span>
    </span>
  );
}
