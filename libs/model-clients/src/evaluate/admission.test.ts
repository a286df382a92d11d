/*
 * Checks admission figures exactly at their limits, just above them, and for an adaptive mesh that
 * is far below them.
 */
import { expect, test } from 'vitest';
import { admissionOf } from './admission.ts';

/**
 * 100 triangles of 84 bytes make exactly 8400, so the first case meets each limit without a
 * warning.
 */
const limits = { maxTriangles: 100, maxVertices: 50, maxSubjectBytes: 8400 };

test('tells whether tests could load a model', () => {
  expect(admissionOf({ triangles: 100, vertices: 50 }, limits)).toEqual({
    triangles: { estimated: 100, limit: 100 },
    vertices: { estimated: 50, limit: 50 },
    subjectBytes: { estimated: 8400, limit: 8400 },
  });
  const { warning } = admissionOf({ triangles: 101, vertices: 51, adaptivity: 0.1 }, limits);
  expect(warning).toMatch(
    /\(subject bytes about 8484, limit 8400; vertices about 51, limit 50; triangles about 101, limit 100\)\. .* adaptively/,
  );
  expect(admissionOf({ triangles: 1, vertices: 1, adaptivity: 0.1 }, limits).warning).toMatch(
    /^The model is meshed adaptively/,
  );
});
