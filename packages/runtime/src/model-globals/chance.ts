// A model runs again for its files, its prints and its tests, and what grew by chance has to be the shape that was seen.
// So `Math.random` gives models numbers that depend on their code and their values alone.

import { canonicalJson, repeatableNumbers, sha256Hex, type JsonObject } from '@zorlen/core';

const { random: byChance } = Math;

/** Returns the code of the model that runs. */
let codeOfModel: (() => string) | undefined;
let draw = byChance;

/** Stands in the place of `Math.random` for good, so that models may also keep the function. */
export function random(): number {
  return draw();
}

/** What the model draws while it loads depends on its code. That is asked for when it draws the first number. */
export function beginChance(codeOf: () => string): void {
  codeOfModel = codeOf;
  drawFrom(codeOf);
}

/** What the model's function draws depends on its values as well. It begins anew, since the model may have been loaded before. */
export function beginChanceOfMain(parameters: JsonObject): void {
  const codeOf = codeOfModel;
  if (codeOf) drawFrom(() => codeOf() + canonicalJson(parameters));
}

export function endChance(): void {
  codeOfModel = undefined;
  draw = byChance;
}

/** Few models draw any, and their code may be long. */
function drawFrom(textOf: () => string): void {
  draw = () => {
    const digest = sha256Hex(new TextEncoder().encode(textOf()));
    const [first, second, third] = [0, 8, 16].map((at) =>
      Number.parseInt(digest.slice(at, at + 8), 16),
    );
    draw = repeatableNumbers(first!, second, third);
    return draw();
  };
}
