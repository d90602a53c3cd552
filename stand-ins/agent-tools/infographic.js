/** Draws a small infographic if the prompt asks for one. */
import { Buffer } from 'node:buffer';
import { writeFileSync } from 'node:fs';
import { crc32, deflateSync } from 'node:zlib';

/**
 * Side of a cell in pixels: 30 columns and 14 rows give a picture of 720 by 336.
 */
const CELL = 24;
const ink = [94, 234, 212];
const paper = [17, 24, 39];

/** "DEMO" above a rising row of bars. */
const rows = [
  '..............................',
  '..XXX..XXXXX.X...X..XXX.......',
  '..X..X.X.....XX.XX.X...X......',
  '..X..X.XXXX..X.X.X.X...X......',
  '..X..X.X.....X...X.X...X......',
  '..XXX..XXXXX.X...X..XXX.......',
  '..............................',
  '.......................XX.....',
  '...................XX..XX.....',
  '...............XX..XX..XX.....',
  '...........XX..XX..XX..XX.....',
  '.......XX..XX..XX..XX..XX.....',
  '...XX..XX..XX..XX..XX..XX.....',
  '..............................',
];

/**
 * Builds a PNG chunk. The length counts the data alone, but the checksum covers the type as well;
 * readers reject a chunk that mixes these up.
 */
function chunk(type, data) {
  const body = Buffer.concat([Buffer.from(type), data]);
  const length = Buffer.alloc(4);
  const checksum = Buffer.alloc(4);
  length.writeUInt32BE(data.length);
  checksum.writeUInt32BE(crc32(body));
  return Buffer.concat([length, body, checksum]);
}

function draw() {
  // The last three bytes stay zero: standard compression, standard filtering, no interlacing.
  const header = Buffer.alloc(13);
  header.writeUInt32BE(rows[0].length * CELL, 0);
  header.writeUInt32BE(rows.length * CELL, 4);
  // Eight bits per channel: red, green, blue.
  header.set([8, 2], 8);
  const lines = rows.flatMap((row) => {
    const pixels = [...row].flatMap((cell) =>
      Array(CELL)
        .fill(cell === 'X' ? ink : paper)
        .flat(),
    );
    // Each pixel line starts with a filter byte, 0 for "unfiltered", so it has 1 + 720 × 3 = 2161
    // bytes. Repeating it 24 times gives the cells their height.
    return Array(CELL).fill(Buffer.from([0, ...pixels]));
  });
  return Buffer.concat([
    Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(Buffer.concat(lines))),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}

/** Draws the infographic and returns a description; undefined if the prompt asks for none. */
export function saveStrategyInfographic(prompt, mayWrite) {
  // The request may stand on any line of the prompt, but must start it. A path of nothing but
  // spaces counts as none.
  const file = /^Save image to: (.+)$/m.exec(prompt)?.[1]?.trim();
  if (!file) return undefined;
  if (!mayWrite) return `${file} can't be written in a read-only sandbox.`;
  writeFileSync(file, draw());
  return `The demo's picture is saved to ${file}.`;
}
