/*
 * Runs the saved-parameters middleware against an in-memory file system and checks which
 * parameters a model ends up with. One manifest, compiled as the module loads, supplies the
 * defaults. `complete` stores a record for the model if it is given one, calls the
 * `completeParameters` hook and returns its result, with a new file system for each call, so that
 * no record reaches the next one.
 */
import type { JsonObject } from '@zorlen/core';
import {
  compileParameterManifest,
  parameterEntryPath,
  projectJsonSchemaToParameterDeclaration,
} from '@zorlen/parameters';
import {
  createKernelError,
  createKernelSuccess,
  resolveRuntimePluginDefinition,
  type EvaluateMiddlewareRuntime,
  type MiddlewareImplementation,
} from '@zorlen/runtime';
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { expect, test } from 'vitest';
import { parameterFileResolver } from './parameter-file-resolver.ts';

const digest = `sha256:${'0'.repeat(64)}` as const;
const manifest = await compileParameterManifest({
  declaration: projectJsonSchemaToParameterDeclaration({
    schema: {
      type: 'object',
      properties: {
        width: { type: 'number', 'x-qiv-unit': 'mm' },
        label: { type: 'string' },
        hole: {
          type: 'object',
          properties: { depth: { type: 'number' }, radius: { type: 'number' } },
        },
      },
    },
    defaults: { width: 10, label: 'a', hole: { depth: 1, radius: 2 } },
    schemaId: 'urn:zorlen:test:parameters',
    schemaName: 'TestParameters',
  }),
  scope: { kind: 'source', authority: 'disk', root: '', entry: 'src/arm.ts' },
  source: { id: 'kernel', version: '1', revision: '1', capability: 'json-structure' },
  dependency: digest,
  middleware: digest,
  resolution: {},
});

const middleware = await resolveRuntimePluginDefinition<MiddlewareImplementation>(
  'middleware',
  parameterFileResolver(),
);

/** The parameters that a model of the project is built with. */
async function complete(
  record: string | undefined,
  parameters: JsonObject = {},
  describe: EvaluateMiddlewareRuntime['describe'] = async () => createKernelSuccess(manifest),
) {
  const files = new MemoryFileSystem();
  // Without a record there is no file at all, so the resolver falls back on its default record
  // instead of parsing.
  if (record !== undefined) await files.writeFile(parameterEntryPath('src/arm.ts'), record);
  const runtime = { filesystem: adaptInlineFileSystem(files), describe };
  return middleware.completeParameters!(
    { entryPath: 'src/arm.ts', parameters },
    runtime as unknown as EvaluateMiddlewareRuntime,
  );
}

/**
 * Group "b" is in force. If the values of "a" were read by mistake, the width would come out as 1.
 */
const recordOf = (values: JsonObject) =>
  JSON.stringify({ activeGroup: 'b', groups: { a: { values: { width: 1 } }, b: { values } } });

test('lays the saved values over the defaults and under those of the caller', async () => {
  const defaults = { width: 10, label: 'a', hole: { depth: 1, radius: 2 } };
  expect(await complete(undefined)).toEqual(createKernelSuccess(defaults));
  // The manifest has the width in mm, so "2 cm" becomes 20. The record leaves out the radius of
  // the hole, which keeps its default of 2 because nested objects are merged, not replaced.
  const saved = recordOf({ width: '2 cm', hole: { depth: 5 } });
  const inForce = { width: 20, label: 'a', hole: { depth: 5, radius: 2 } };
  expect(await complete(saved)).toEqual(createKernelSuccess(inForce));
  // The caller's values are laid on top as they are: the text "1 [in_i]" is not converted, as a
  // saved one would be. The hole takes its depth of 5 from the record and its radius of 7 from
  // here.
  const given = { width: '1 [in_i]', hole: { radius: 7 } };
  expect(await complete(saved, given)).toEqual(
    createKernelSuccess({ width: '1 [in_i]', label: 'a', hole: { depth: 5, radius: 7 } }),
  );
  // `resolve` works from the entry path alone, so it needs no services and names the record even
  // where none exists.
  const services = {} as Parameters<NonNullable<typeof middleware.resolve>>[1];
  expect(await middleware.resolve?.({ entryPath: 'src/arm.ts' }, services)).toEqual([
    { path: '.qiv/parameters/src/arm.ts.json' },
  ]);
});

test('says which saved values the model no longer takes', async () => {
  // A misfit costs its own field and no other: the label goes back to "a", the width of 5 is still
  // taken, and the result is a success with a warning.
  const message = 'The saved value of /label is not used: 5 is not text.';
  expect(await complete(recordOf({ width: 5, label: 5 }))).toMatchObject({
    success: true,
    data: { width: 5, label: 'a' },
    issues: [{ severity: 'warning', message }],
  });
});

test('builds nothing from a record that nobody can read, or without the model’s defaults', async () => {
  const fileName = '.qiv/parameters/src/arm.ts.json';
  // The rest of the message is the JSON parser's own wording, so the test compares just the start.
  const start = `The file "${fileName}" can't be used. Saved parameter values are not a valid record`;
  for (const [record, location] of [
    ['{"activeGroup":', undefined],
    ['{\n  broken', { fileName, startLineNumber: 2, startColumn: 3 }],
  ] as const) {
    const unreadable = await complete(record);
    const [issue] = unreadable.issues;
    expect(unreadable.success).toBe(false);
    expect(issue?.message.startsWith(start)).toBe(true);
    expect(issue?.location).toEqual(location);
  }
  // The description comes before the record is looked for, and its failure is handed on as the
  // same object.
  const failure = createKernelError([]);
  expect(await complete(undefined, {}, async () => failure)).toBe(failure);
});
