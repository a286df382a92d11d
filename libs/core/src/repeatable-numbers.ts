/**
 * Returns a function that draws numbers from 0 up to 1, like `Math.random`, but always the same ones for these three words
 * of 32 bits. To begin a sequence costs less than to draw ten numbers, so models may have thousands of them.
 */
export function repeatableNumbers(first: number, second = 0, third = 0): () => number {
  // This is Chris Doty-Humphrey's "Small Fast Counter", with as many rounds at first as he advises.
  let a = first | 0;
  let b = second | 0;
  let c = third | 0;
  let counter = 1;
  const next = (): number => {
    const word = (a + b + counter) | 0;
    counter = (counter + 1) | 0;
    a = b ^ (b >>> 9);
    b = (c + (c << 3)) | 0;
    c = (((c << 21) | (c >>> 11)) + word) | 0;
    return word >>> 0;
  };
  for (let round = 0; round < 12; round += 1) next();
  return () => ((next() >>> 5) * 2 ** 26 + (next() >>> 6)) / 2 ** 53; // all digits that a number has
}
