/*
 * Runs the tests that an OpenSCAD library keeps as TOML files and judges them by what our engine
 * reports. The library's sources are read once and shared by all tests, as is the engine. Tests
 * run one after another; each gives either nothing or the text of its first fault, which is
 * printed and counted.
 */
import { globSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { parse } from 'smol-toml';
import { OpenScadEngine } from '../src/index.ts';

/** A small model that checks itself, as libraries keep them in `tests/*.scadtest`. */
interface LibraryTest {
  readonly name: string;
  readonly script: string;
  /**
   * Only an explicit `false` asks for an error; left out, it means success. The two flags below
   * likewise count as set when they are left out.
   */
  readonly expect_success?: boolean;
  readonly assert_no_warnings?: boolean;
  readonly assert_no_echoes?: boolean;
}

/** Runs a library's own tests with our engine, lists those that fail, and tells whether there are none. */
export async function runLibraryTests(library: string): Promise<boolean> {
  const sources = globSync('**/*.scad', { cwd: library });
  const files = new Map(sources.map((path) => [path, readFileSync(join(library, path), 'utf8')]));
  const engine = new OpenScadEngine();
  let [passed, failed] = [0, 0];
  for (const path of globSync('tests/*.scadtest', { cwd: library }).toSorted()) {
    const { test: tests = [] } = parse(readFileSync(join(library, path), 'utf8'));
    for (const test of tests as unknown as readonly LibraryTest[]) {
      const fault = await faultOf(test, engine, files);
      if (fault === undefined) passed += 1;
      else failed += 1;
      if (fault !== undefined) console.log(`${basename(path)}, ${test.name}: ${fault}`);
    }
  }
  console.log(`${passed} of ${passed + failed} tests in ${library} pass.`);
  // A library in which no test was found doesn't pass either.
  return passed > 0 && failed === 0;
}

async function faultOf(
  test: LibraryTest,
  engine: OpenScadEngine,
  files: ReadonlyMap<string, string>,
): Promise<string | undefined> {
  // The script exists in no file: it gets a path in `tests/`, while the keys of `files` start at
  // the library's root.
  const { echo, diagnostics } = await engine.renderToGlb(test.script, {
    entryPath: `tests/${test.name}.scad`,
    files,
    binaryFiles: new Map(),
    parameters: new Map(),
    includeEdges: false,
  });
  const error = diagnostics.find(({ severity }) => severity === 'error');
  // Where an error is wanted, warnings and echoes play no part.
  if (test.expect_success === false) return error ? undefined : 'no error was told';
  if (error !== undefined) return error.message;
  // Errors have been returned above, so whatever is left here counts as a warning.
  if (test.assert_no_warnings !== false && diagnostics.length > 0) return diagnostics[0]!.message;
  return test.assert_no_echoes !== false && echo ? `echoed ${echo}` : undefined;
}
