/** Renders nothing without a text. Python's and the server's messages are English. */
export function ErrorBox({ text }: { text: string | null }) {
  if (!text) return null;
  return (
    <p
      role="alert"
      dir="auto"
      className="rounded-sm bg-loss/10 px-3 py-2 text-sm break-words whitespace-pre-wrap text-loss"
    >
      {text}
    </p>
  );
}
