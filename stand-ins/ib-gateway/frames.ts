export type FieldValue = string | number | boolean | null | undefined;

/** A message has a 4-byte length (big endian), then its fields as text, each terminated by NUL. */
export function encodeFrame(fields: readonly FieldValue[]): Buffer {
  const body = Buffer.from(fields.map((field) => `${fieldText(field)}\0`).join(''));
  const length = Buffer.alloc(4);
  length.writeUInt32BE(body.length);
  return Buffer.concat([length, body]);
}

function fieldText(field: FieldValue): string {
  return typeof field === 'boolean' ? String(Number(field)) : String(field ?? '');
}

export function fieldsOf(body: Buffer): string[] {
  return body.toString('utf8').split('\0').slice(0, -1);
}

/** Splits a client's data into its greeting and its messages. */
export class FrameReader {
  private pending: Buffer = Buffer.alloc(0);
  private greeted = false;

  push(chunk: Buffer): { greeting?: string; body?: Buffer }[] {
    this.pending = Buffer.concat([this.pending, chunk]);
    const frames: { greeting?: string; body?: Buffer }[] = [];
    for (;;) {
      const start = this.greeted ? 0 : 4; // the greeting begins with "API\0"
      if (this.pending.length < start + 4) return frames;
      const end = start + 4 + this.pending.readUInt32BE(start);
      if (this.pending.length < end) return frames;
      const body = this.pending.subarray(start + 4, end);
      frames.push(this.greeted ? { body } : { greeting: body.toString('ascii') });
      this.pending = this.pending.subarray(end);
      this.greeted = true;
    }
  }
}
