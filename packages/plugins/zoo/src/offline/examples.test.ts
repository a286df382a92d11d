import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { startPrograms } from '../fixtures/start-programs.ts';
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
    // Some programs are only to be read.
    for (const [, flags, program] of text.matchAll(/^```kcl(.*)\n([^]*?)^```/gm)) {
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

const examples = await readExamples();
const { run } = await startPrograms();

test('the library has its examples', () => {
  expect(examples.size).toBeGreaterThan(150);
});

test.for(Array.from(examples))('the examples of %s build sound solids', async ([, programs]) => {
  for (const program of programs) {
    const settings = program.includes('@settings')
      ? ''
      : '@settings(experimentalFeatures = allow)\n';
    try {
      const solids = await run(settings + program);
      // Surfaces may fold back on themselves.
      expect(solids.filter(({ isSound, volume }) => !isSound && volume !== 0)).toEqual([]);
    } catch (error) {
      const { message } = error as Error;
      if (!known.some((reason) => message.includes(reason))) throw error;
    }
  }
});
