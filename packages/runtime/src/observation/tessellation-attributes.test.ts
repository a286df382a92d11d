/*
 * Runs a table of reports, from none at all to an explicit request, through
 * `tessellationSpanAttributes` and compares each result with the full set of attributes expected.
 */
import { expect, test } from 'vitest';
import { tessellationSpanAttributes } from './tessellation-attributes.ts';

/**
 * Without `requested`, the row that uses these counts alone expects neither a form nor a preset.
 */
const counts = { triangles: 12, vertices: 24, elapsed: 3 };
const told = {
  'tessellation.triangles': 12,
  'tessellation.vertices': 24,
  'tessellation.elapsed': 3,
};

test.each([
  [undefined, {}],
  [counts, told],
  [
    { ...counts, requested: 'medium', linearTolerance: 0.1 },
    {
      ...told,
      'tessellation.form': 'preset',
      'tessellation.preset': 'medium',
      'tessellation.linearTolerance': 0.1,
    },
  ],
  [
    { ...counts, requested: 'explicit', angularTolerance: 5, voxelSize: 1 },
    {
      ...told,
      'tessellation.form': 'explicit',
      'tessellation.angularTolerance': 5,
      'tessellation.voxelSize': 1,
    },
  ],
])('a span tells of the mesh %j', (report, attributes) => {
  expect(tessellationSpanAttributes(report)).toEqual(attributes);
});
