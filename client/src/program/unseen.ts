import type { GcodeWord } from '@zorlen/runtime/machines/gcode';

/** Something that machines may do with a program, and that its picture leaves out. */
export interface UnseenPart {
  /** "M98", "variables" */
  readonly name: string;
  /** Where it comes first. */
  readonly line: number;
  readonly count: number;
}

/** Commands that are drawn, or that change nothing about the way. */
const drawn = new Set(
  `0 1 2 3 4 9 10 15 17 18 19 20 21 28 28.1 30 30.1 38.2 38.3 38.4 38.5 40 43 43.1 49 50 53 54 55 56 57 58 59
   61 61.1 64 69 73 80 81 82 83 84 85 86 87 88 89 90 90.1 91 91.1 92 92.1 92.4 93 94 95 96 97 98 99 187`
    .split(/\s+/)
    .map(Number),
);
/** They run lines from another place of the program, or from another file. */
const calls: ReadonlySet<number> = new Set([97, 98, 198]);
const otherAxes = 'ABCUVW';

/** Collects what the picture of a milling program can't show. */
export class Unseen {
  readonly #parts = new Map<string, UnseenPart>();

  get parts(): readonly UnseenPart[] {
    return [...this.#parts.values()];
  }

  look(text: string, words: readonly GcodeWord[], line: number): void {
    if (/[#[<]/.test(text)) this.add('variables', line);
    else if (/[@^]/.test(text)) this.add('polar coordinates', line);
    else if (/^O|IF|GOTO|WHILE/.test(text)) this.add('subprograms and loops', line);
    for (const [letter, value] of words) {
      const isDrawn =
        letter === 'G'
          ? drawn.has(value)
          : letter === 'M'
            ? !calls.has(value)
            : value === 0 || !otherAxes.includes(letter);
      if (isDrawn) continue;
      this.add(letter === 'G' || letter === 'M' ? `${letter}${value}` : `the ${letter} axis`, line);
    }
  }

  add(name: string, line: number): void {
    const before = this.#parts.get(name);
    this.#parts.set(name, { name, line: before?.line ?? line, count: (before?.count ?? 0) + 1 });
  }
}
