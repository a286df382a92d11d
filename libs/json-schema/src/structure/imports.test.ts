/*
 * Runs documents that import others through schema checking, instance checking and the bare
 * expansion, with the importable documents held in records keyed by URI. Successful imports are
 * judged by how values fare against the copied types and by the origins noted for the copies.
 * Failing imports are judged by their findings, which have to stand at the importing keyword of
 * the outermost document.
 */
import { describe, expect, test } from 'vitest';
import { exampleDocument } from './fixtures/example-document.ts';
import { expandImports } from './imports.ts';
import { prepareInstanceCheck } from './instance/instance-check.ts';
import { checkSchema } from './schema/schema-check.ts';

type Members = Record<string, unknown>;

const bolts = 'https://example.com/bolts';
const threads = 'https://example.com/threads';
/**
 * The path goes in as given, so callers escape it themselves: a~1b%25 leads to the definition
 * named a/b%, with ~1 for the slash and %25 for the percent sign.
 */
const ref = (path: string): Members => ({ type: { $ref: `#/definitions/${path}` } });

const resources = {
  [bolts]: exampleDocument({
    name: 'Bolt',
    type: 'object',
    properties: { head: ref('Head'), thread: ref('threads/Thread'), next: ref('Bolt') },
    definitions: {
      Head: { type: 'string', enum: ['hex', 'round'] },
      threads: { $importdefs: threads },
    },
  }),
  [threads]: exampleDocument({
    definitions: {
      Thread: { type: 'object', properties: { pitch: ref('a~1b%25') } },
      'a/b%': { type: 'double' },
    },
  }),
};

describe('imported types', () => {
  const document = exampleDocument({
    $root: '#/definitions/fixings/Bolt',
    definitions: { fixings: { $import: bolts } },
  });

  test('keep meaning their neighbours', () => {
    expect(checkSchema(document, resources)).toEqual([]);
    const check = prepareInstanceCheck(document, resources);
    const places = check({ head: 'flat', next: { thread: { pitch: '' } } }).map(({ path }) => path);
    expect(places).toEqual(['#/head', '#/next/thread/pitch']);
  });

  test('tell where they come from', () => {
    const { document: expanded, origins } = expandImports(document, resources);
    const { fixings } = expanded['definitions'] as {
      fixings: { Bolt: object; threads: { Thread: object } };
    };
    const importedAt = '#/definitions/fixings/$import';
    // Origins are found by object identity, so the lookup needs the copy itself. The pointer is
    // empty because Bolt is the root type of its document.
    expect(origins.get(fixings.Bolt)).toEqual({ resource: bolts, pointer: '', importedAt });
    // Thread is copied twice, first into the bolts document and then into this one. The second
    // copy keeps the resource and pointer of the first but takes the outer importedAt.
    expect(origins.get(fixings.threads.Thread)).toEqual({
      resource: threads,
      pointer: '/definitions/Thread',
      importedAt,
    });
  });

  test('yield to local types, also for their neighbours', () => {
    const check = prepareInstanceCheck(
      exampleDocument({
        $root: '#/definitions/Bolt',
        $import: bolts,
        definitions: { Head: { type: 'int8' } },
      }),
      resources,
    );
    // The copied Bolt refers to #/definitions/Head, where the local int8 already stands, so 5 fits
    // and 'hex' does not.
    expect(check({ head: 5 })).toEqual([]);
    expect(check({ head: 'hex' })).toHaveLength(1);
  });

  test('leave a document without imports as it is', () => {
    const plain = exampleDocument({ definitions: { Head: { type: 'int8' } } });
    // Identity matters here: an equal copy would fail.
    expect(expandImports(plain, resources).document).toBe(plain);
  });
});

function twice(uri: string): Members {
  return { a: { $importdefs: uri }, b: { $importdefs: uri } };
}

describe('imports that fail', () => {
  const at = '#/definitions/x/$import';
  const doubling: Members = { 'urn:0': exampleDocument({ definitions: { A: { type: 'any' } } }) };
  // Each document holds two copies of the one before, so urn:30 would hold 2^30 copies of A. At
  // most 31 documents are open at once, within the limit of 32 steps, which leaves the count of
  // copied nodes to stop the expansion.
  for (let step = 1; step <= 30; step += 1) {
    doubling[`urn:${step}`] = exampleDocument({ definitions: twice(`urn:${step - 1}`) });
  }

  test.for<[name: string, uri: unknown, documents: Members, code: string, message: RegExp]>([
    ['unknown document', bolts, {}, 'SCHEMA_REF_NOT_FOUND', /bolts/],
    ['inherited member', 'toString', {}, 'SCHEMA_REF_NOT_FOUND', /toString/],
    ['no URI', 5, {}, 'SCHEMA_KEYWORD_INVALID_TYPE', /URI/],
    [
      'a cycle',
      'urn:a',
      {
        'urn:a': exampleDocument({ $import: 'urn:b' }),
        'urn:b': exampleDocument({ $import: 'urn:a' }),
      },
      'SCHEMA_REF_CIRCULAR',
      /^urn:a#\/\$import: urn:b#\/\$import: /,
    ],
    [
      'a fault inside',
      'urn:a',
      { 'urn:a': exampleDocument({ definitions: { A: { type: 'none' } } }) },
      'SCHEMA_TYPE_INVALID',
      /^urn:a#\/definitions\/A\/type: /,
    ],
    ['copies that double 30 times', 'urn:30', doubling, 'SCHEMA_MAX_DEPTH_EXCEEDED', /too much/],
  ])('%s', ([, uri, documents, code, message]) => {
    const document = exampleDocument({ definitions: { x: { $import: uri } } });
    expect(checkSchema(document, documents)).toContainEqual({
      code,
      message: expect.stringMatching(message),
      path: at,
    });
  });
});
