/** A timeout of 0 means none. A late result is dropped. */
export async function within<Answer>(
  timeoutMs: number,
  subject: string,
  answer: Promise<Answer>,
): Promise<Answer> {
  if (timeoutMs <= 0) return answer;
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<never>((_resolve, reject) => {
    const end = () => reject(new Error(`${subject} timed out after ${timeoutMs}ms`));
    timer = setTimeout(end, timeoutMs).unref();
  });
  return Promise.race([answer, limit]).finally(() => clearTimeout(timer));
}
