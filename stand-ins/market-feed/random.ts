/** Random numbers that depend only on their keys, so every run sees the same market. */

function stir(bits: number, key: number): number {
  let stirred = Math.imul(bits ^ key, 0x85ebca6b);
  stirred = Math.imul(stirred ^ (stirred >>> 13), 0xc2b2ae35);
  return stirred ^ (stirred >>> 16);
}

/** Hashes the keys to 32 bits. */
export function mix(first: number, second = 0, third = 0): number {
  return stir(stir(stir(0x9e3779b9, first), second), third) >>> 0;
}

export function mixText(text: string, key: number): number {
  return Array.from(text).reduce((bits, letter) => mix(bits, letter.charCodeAt(0)), key);
}

/** Uniform in [0, 1). */
export function uniform(first: number, second: number): number {
  return mix(first, second) / 2 ** 32;
}

/** A sequence of 32-bit numbers. */
export function createBits(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let bits = Math.imul(state ^ (state >>> 15), state | 1);
    bits ^= bits + Math.imul(bits ^ (bits >>> 7), bits | 61);
    return (bits ^ (bits >>> 14)) >>> 0;
  };
}

/** The sum of four bytes approximates a normal distribution: mean 0, deviation 1, at most ±3.5. */
export function bell(bits: number): number {
  const sum = (bits & 255) + ((bits >>> 8) & 255) + ((bits >>> 16) & 255) + (bits >>> 24);
  return (sum - 510) / 147.8;
}
