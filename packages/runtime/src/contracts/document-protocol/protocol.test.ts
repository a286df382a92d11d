/*
 * Parses sample messages with the protocol's schemas to fix what gets through, what is refused and
 * what is kept. Where a test compares the parsed value with its input, it also proves that no
 * member was stripped on the way.
 */
import type { KernelIssue } from '@zorlen/types';
import { expect, test } from 'vitest';
import {
  runtimeDocumentProtocolSchemas as schemas,
  runtimeProtocolVersion,
  validateProtocolHeader,
} from './protocol.ts';

const issue: KernelIssue = {
  message: 'x is not defined',
  code: 'RUNTIME',
  type: 'runtime',
  severity: 'error',
  location: { fileName: 'main.ts', startLineNumber: 3, startColumn: 5 },
  details: { producer: { kernelId: 'jscad' } },
};
/**
 * Not valid by itself: a failed evaluation needs `issues`, which each test adds.
 */
const evaluated = { documentId: 'd', intent: 1, id: '7', transient: false, success: false };

test('an evaluation that failed arrives with its issues', () => {
  const event = { ...evaluated, issues: [issue] };
  expect(schemas.notifies.evaluated.parse(event)).toEqual(event);
});

// The first row differs from a valid issue in its code alone, so nothing else can cause the
// refusal.
test.each([
  ['a code that nobody knows', { ...issue, code: 'ODD' }],
  ['rows of another library', { path: ['a'], message: 'Required', code: 'invalid_type' }],
])('an issue with %s is refused', (_, odd) => {
  expect(schemas.notifies.evaluated.safeParse({ ...evaluated, issues: [odd] }).success).toBe(false);
});

test('a member left undefined loses no message', () => {
  const event = { ...evaluated, issues: [{ ...issue, stack: undefined }], kernelId: undefined };
  expect(schemas.notifies.evaluated.safeParse(event).success).toBe(true);
});

// `tessellation` isn't declared in the schema. It survives because the artifact is a loose object;
// a plain `z.object` would strip it.
test("a rendering keeps its producer's further facts", () => {
  const event = {
    subscriptionId: 's',
    requestId: 'r',
    evaluationId: '7',
    intent: 1,
    transient: false,
    success: true,
    issues: [],
    view: 'model',
    artifact: {
      mimeType: 'model/gltf-binary',
      content: { key: 'render:s:r:1', bytes: new Uint8Array([1]) },
      tessellation: { triangles: 12, vertices: 24, elapsed: 3 },
    },
  };
  expect(schemas.notifies.rendered.parse(event)).toEqual(event);
});

// NaN and the misspelt `includeEdge` both pass, because these members are only checked to be plain
// records.
test('what a person got wrong reaches the host, which can say so', () => {
  const request = {
    documentId: 'd',
    subscriptionId: 's',
    requestId: 'r',
    options: { tessellation: Number.NaN },
    content: { includeEdge: true },
  };
  expect(schemas.notifies.openView.parse(request)).toEqual(request);
});

test('a host of another version is refused by name', () => {
  expect(() => validateProtocolHeader({ v: runtimeProtocolVersion })).not.toThrow();
  // The expected 1 is written out, so raising `runtimeProtocolVersion` means changing it here too.
  expect(() => validateProtocolHeader({ v: 99 })).toThrow(
    expect.objectContaining({
      code: 'TRANSPORT_PROTOCOL_VERSION_MISMATCH',
      expected: 1,
      received: 99,
    }),
  );
});
