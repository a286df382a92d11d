/*
 * Wraps a small library in the tracer and runs the same kinds of calls that a model would make:
 * constructors, subclasses, static and nested functions, promises and throws. A fake span tracer
 * collects what is recorded, so each test can compare the results of the calls with the names and
 * counts in the spans.
 */
import { beforeEach, expect, test } from 'vitest';
import type { SpanTracer } from '../contracts/kernel-runtime.ts';
import { createLibraryFacade } from './library-facade.ts';
import { createKernelLibraryTracer, type LibraryTraceMode } from './library-tracer.ts';

/** A library as strict as real ones: it reads private fields of what it is given. */
class Solid {
  /**
   * A private field can't be read through a proxy: that throws a TypeError. Wrapped solids must
   * therefore be unwrapped before library code touches them.
   */
  #volume: number;
  constructor(volume: number) {
    this.#volume = volume;
  }
  get volume() {
    return this.#volume;
  }
  scale(factor: number) {
    return new Solid(this.#volume * factor);
  }
  static union(solids: readonly Solid[]) {
    return new Solid(solids.reduce((sum, solid) => sum + solid.#volume, 0));
  }
}
/**
 * Frozen members can't be replaced, which is why `trace` passes the library through a facade.
 */
const library = Object.freeze({
  Solid,
  shapes: { cube: (size: number) => new Solid(size ** 3) },
  load: async () => new Solid(1),
  fail: () => {
    throw new Error('no solid');
  },
});

let spans: Parameters<SpanTracer['startSpan']>[];
beforeEach(() => void (spans = []));

const trace = (mode?: LibraryTraceMode) =>
  createKernelLibraryTracer({
    library: createLibraryFacade(library),
    tracer: {
      startSpan: (...span) => {
        spans.push(span);
        return { end() {} };
      },
    },
    mode,
    policy: { name: 'lattice', isRecorded: (call) => call !== 'Solid.scale' },
    defaultScope: 'kernel-setup',
  });

test('a traced library works as before, and its calls are counted by scope', async () => {
  const { tracedLibrary, inScope, emitSummary, unwrap } = trace('summary');
  const { Solid: TracedSolid, shapes, load, fail } = tracedLibrary;
  class Lid extends TracedSolid {
    #height = 2;
    get height() {
      return this.#height;
    }
  }
  shapes.cube(1);
  const [solid, lid] = await inScope('model', async () => {
    expect(fail).toThrow('no solid');
    // The volumes are 1, 8 × 2 = 16, 1 and 3, which makes the union 21.
    const parts = [new TracedSolid(1), shapes.cube(2).scale(2), await load(), new Lid(3)];
    return [TracedSolid.union(parts), new Lid(1)] as const;
  });
  expect(solid.volume).toBe(21);
  expect(solid).toBeInstanceOf(TracedSolid);
  expect(lid.height).toBe(2);
  expect(Solid.union([unwrap(solid) as Solid]).volume).toBe(21);

  emitSummary();
  // Scopes come in the order of their first call. `Solid` counts 3 for the one built directly and
  // two lids; solids that the library makes itself aren't counted. The call that threw is counted
  // too. Times are left out of the comparison, as they vary.
  expect(spans).toMatchObject([
    ['lattice.summary', { scope: 'kernel-setup', 'calls.shapes.cube': 1 }],
    [
      'lattice.summary',
      {
        scope: 'model',
        'calls.shapes.cube': 1,
        'calls.Solid': 3,
        'calls.Solid.union': 1,
        'calls.load': 1,
        'calls.fail': 1,
      },
    ],
  ]);
  expect(spans[1]![1]).not.toHaveProperty('calls.Solid.scale');
  // The first summary emptied the counts, so a second one has nothing to record.
  emitSummary();
  expect(spans).toHaveLength(2);
});

test('each call has a span when asked for, and nothing is wrapped by default', () => {
  trace('per-call').tracedLibrary.shapes.cube(1);
  expect(spans).toEqual([['lattice.shapes.cube', { scope: 'kernel-setup' }]]);

  const { tracedLibrary, emitSummary } = trace();
  // Without a mode the tracer hands back the library it was given, and its summary adds no span.
  expect(tracedLibrary.Solid).toBe(Solid);
  emitSummary();
  expect(spans).toHaveLength(1);
});
