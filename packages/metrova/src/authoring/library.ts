import type { z } from 'zod';
import { metrovaCodes } from '../codes.ts';
import type { expectations, MatcherName } from '../matchers/expectations.ts';
import { matchers } from '../matchers/matchers.ts';
import { MetrovaError } from '../results.ts';

// What test files import from "metrova". The functions work for the file that runs at the moment.

/** Which model a test looks at. */
export interface ModelRequest {
  /** Its path in the project. */
  readonly file: string;
  /** "step" has exact surfaces, where the kernel can give them; "glb" is a mesh. */
  readonly format?: 'glb' | 'step';
  /** Parameters that are laid over the saved values. */
  readonly parameters?: Readonly<Record<string, unknown>>;
  readonly tessellation?: { readonly linearTolerance?: number; readonly angularTolerance?: number };
  /** Loads only what lies in this box, in millimetres. */
  readonly region?: { readonly min: readonly number[]; readonly max: readonly number[] };
  /** The work units that each claim about the model may cost. */
  readonly workUnitLimit?: number;
}

/** A model that is loaded, or something of it. What it holds, claims alone can see. */
export interface LoadedModel {
  readonly file: string;
  /** A part by its name in the model. */
  part(name: string): LoadedModel;
  /** What the model names in "interfaces": a face, the round face of an axis, or the origin of a frame. */
  place(name: string): LoadedModel;
}

export interface ClaimOptions {
  readonly workUnitLimit?: number;
}

export type Claims = {
  readonly [Name in MatcherName]: (
    expected?: z.input<(typeof expectations)[Name]>,
  ) => Promise<void>;
};

/** What the runner does for the test that runs. */
export interface TestScope {
  load(request: ModelRequest): Promise<LoadedModel>;
  claim(
    matcher: MatcherName,
    model: unknown,
    expected: unknown,
    options: ClaimOptions,
  ): Promise<void>;
}

export interface DeclaredTest {
  readonly name: string;
  readonly suite: readonly string[];
  readonly isSkipped: boolean;
  readonly run: () => unknown;
}

type Body = () => unknown;

/** Tests that vanish with the lines of a table would leave a run that says "passed". */
export const nothingTested =
  'Nothing is tested here. If tests are made from a table, it has no lines.';

function failEmpty(): never {
  const { testFailed: code } = metrovaCodes;
  throw new MetrovaError([{ code, severity: 'error', message: nothingTested }]);
}

/** The tests of one file, as it declares them. */
export class TestCollector {
  readonly tests: DeclaredTest[] = [];
  #suite: readonly string[] = [];
  scope: TestScope | undefined;

  readonly exports = {
    describe: (name: string, body: Body): void => {
      const outer = this.#suite;
      const testsBefore = this.tests.length;
      this.#suite = [...outer, String(name)];
      try {
        if (body() instanceof Promise)
          throw new Error('The function of describe() can’t be async.');
        if (this.tests.length === testsBefore) this.#declare('tests something', failEmpty, false);
      } finally {
        this.#suite = outer;
      }
    },
    test: Object.assign((name: string, body: Body) => this.#declare(name, body, false), {
      skip: (name: string, body: Body) => this.#declare(name, body, true),
    }),
    loadModel: async (request: ModelRequest): Promise<LoadedModel> =>
      this.#scopeOf('loadModel').load(request),
    expectGeo: (model: LoadedModel, options: ClaimOptions = {}): Claims => {
      const scope = this.#scopeOf('expectGeo');
      const claims = Object.keys(matchers).map((name) => [
        name,
        (expected: unknown) => scope.claim(name as MatcherName, model, expected, options),
      ]);
      return new Proxy(Object.fromEntries(claims) as Claims, { get: claimNamed });
    },
    defineConfig: <Config>(config: Config): Config => config,
  };

  #declare(name: string, run: Body, isSkipped: boolean): void {
    if (typeof run !== 'function') throw new TypeError(`The test "${name}" has no function.`);
    if (this.scope) throw new Error('Tests can’t be declared while one runs.');
    this.tests.push({ name: String(name), suite: this.#suite, isSkipped, run });
  }

  #scopeOf(what: string): TestScope {
    if (this.scope) return this.scope;
    const message = `${what}() works inside of a test only.`;
    throw new MetrovaError([{ code: metrovaCodes.testFailed, severity: 'error', message }]);
  }
}

/** Whoever guesses a name, such as "toWeigh", learns those that there are. */
function claimNamed(claims: Claims, name: string | symbol): unknown {
  // A promise asks what it gives for "then".
  if (typeof name === 'symbol' || name === 'then' || Object.hasOwn(claims, name)) {
    return Reflect.get(claims, name);
  }
  throw new TypeError(`There is no claim "${name}". There are ${Object.keys(claims).join(', ')}.`);
}
