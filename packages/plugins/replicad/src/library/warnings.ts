// The library is one for the whole process, and one model runs at a time.
let texts: string[] = [];
let warned = new Map<string, Error>();

/** Warns of something that the model is shown without. Each text is told once, where it comes first. */
export function warnOfModel(text: string): void {
  texts.push(text);
  warned.getOrInsertComputed(text, () => new Error(text)); // its stack leads to the model's line
}

export function forgetWarnings(): void {
  texts = [];
  warned = new Map();
}

export const listWarnings = (): readonly Error[] => [...warned.values()];

/** Also tells what an operation has warned of, for when its result is used again. */
export function listenToWarnings<Result>(operation: () => Result): {
  readonly result: Result;
  readonly warnings: readonly string[];
} {
  const start = texts.length;
  const result = operation();
  return { result, warnings: texts.slice(start) };
}

/** The same for a file, which takes a while. */
export async function listenWhileReading<Result>(read: () => Promise<Result>): Promise<{
  readonly result: Result;
  readonly warnings: readonly string[];
}> {
  const start = texts.length;
  const result = await read();
  return { result, warnings: texts.slice(start) };
}
