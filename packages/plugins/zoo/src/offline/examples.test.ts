import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { startPrograms, type MeasuredSolid } from '../fixtures/start-programs.ts';
import { kclWasmUrl } from '../language/library.ts';

/** The examples in the documentation of the standard library, which is part of the language library itself. */
async function readExamples(): Promise<Map<string, string[]>> {
  const library = await readFile(new URL(kclWasmUrl), 'utf8');
  const documented = library.matchAll(
    /(?<text>(?:^[ \t]*\/\/\/.*\n)+)(?:^[ \t]*@.*\n)*^[ \t]*export (?:fn|type|const)? ?(?<name>\w+)/gm,
  );
  const examples = new Map<string, string[]>();
  for (const { groups = {} } of documented) {
    const text = groups['text']!.replaceAll(/^[ \t]*\/\/\/ ?/gm, '');
    const marked = Array.from(text.matchAll(/^```kcl(.*)\n([^]*?)^```/gm));
    // Some have no language beside them, and some programs are only to be read.
    const unmarked = text.matchAll(/^```(.*)\n([^]*?)^```/gm).filter(([, flags]) => flags === '');
    const programs = marked.length > 0 ? marked : unmarked;
    for (const [, flags, program] of programs) {
      if (/no_?run/.test(flags!)) continue;
      examples.getOrInsertComputed(groups['name']!, () => []).push(program!);
    }
  }
  return examples;
}

/** What is missing here, and what is wrong with the examples themselves. */
const known = [
  'The command "surface_blend" can\'t be carried out',
  'cube.sldprt` does not exist',
  'No conic section has these points and tangents',
  'expected the input argument to be Plane or Face',
];

/** What the programs of each example build. The list was read and found right; what changes in it needs a reason. */
const bodies = new Map(
  (await readFile(new URL('../fixtures/example-bodies.txt', import.meta.url), 'utf8'))
    .trim()
    .split('\n')
    .map((line) => line.split(' = ') as [name: string, bodies: string]),
);

const examples = await readExamples();
const { run } = await startPrograms();

test('the library has its examples', () => {
  expect(examples.size).toBeGreaterThan(150);
});

test.for(Array.from(examples))(
  'the examples of %s build what they should',
  async ([name, programs]) => {
    const built: string[] = [];
    for (const program of programs) {
      const settings = program.includes('@settings')
        ? ''
        : '@settings(experimentalFeatures = allow)\n';
      try {
        const solids = await run(settings + program);
        // Surfaces may fold back on themselves.
        expect(solids.filter(({ isSound, isSurface }) => !isSound && !isSurface)).toEqual([]);
        built.push(describeBodies(solids));
      } catch (error) {
        const { message } = error as Error;
        if (!known.some((reason) => message.includes(reason))) throw error;
        built.push('fails');
      }
    }
    expect(built.join(', ')).toBe(bodies.get(name));
  },
);

/**
 * The volume of a single solid, or such as "63 (solids: 7)", "18 (pieces: 2)" and "(surfaces: 6)", and the corners of the
 * box around all.
 */
function describeBodies(all: readonly MeasuredSolid[]): string {
  const solids = all.filter(({ isSurface }) => !isSurface);
  const sumOf = (measure: (solid: MeasuredSolid) => number) =>
    solids.reduce((sum, solid) => sum + measure(solid), 0);
  const pieces = sumOf(({ pieceCount }) => pieceCount);
  const volume = Number(sumOf((solid) => solid.volume).toPrecision(5));
  const texts = solids.length > 0 ? [`${volume}`] : [];
  if (solids.length > 1) texts.push(`(solids: ${solids.length})`);
  if (pieces > solids.length) texts.push(`(pieces: ${pieces})`);
  if (all.length > solids.length) texts.push(`(surfaces: ${all.length - solids.length})`);
  if (all.length === 0) return 'nothing';
  const corner = (side: 0 | 1, outermost: (...values: number[]) => number) =>
    [0, 1, 2].map((axis) => +outermost(...all.map(({ box }) => box[side][axis]!)).toPrecision(4));
  return `${texts.join(' ')} from ${corner(0, Math.min).join(' ')} to ${corner(1, Math.max).join(' ')}`;
}
