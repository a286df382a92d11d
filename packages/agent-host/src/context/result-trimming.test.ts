/*
 * Checks how tool results are cut down before a model reads them, from single values up to whole
 * messages. Expected values show which fields survive, and `toBe` shows where the very same
 * message has to come back.
 */
import { expect, test } from 'vitest';
import {
  trimKernelIssueDetails,
  trimStructuredResult,
  trimToolResultContext,
} from './result-trimming.ts';

/**
 * As JSON it gains two quotation marks, so at 6002 characters it is over the limit by itself.
 */
const long = 'x'.repeat(6000);
const sourceRevision = { entry: 'a.ts' };

// Without a numeric `total`, the second `test_model` result comes back whole, passes included. In
// the last row `details` takes 6011 characters as JSON and gives way to the reason, while
// `success`, `mesh` and `extra` go because no list of kept fields names them.
test.each<[toolName: string, value: object, told: object]>([
  ['test_model', { total: 2, failures: [], passes: ['a'] }, { total: 2, failures: [] }],
  ['test_model', { failures: [], passes: ['a'] }, { failures: [], passes: ['a'] }],
  [
    'screenshot',
    { images: [{ view: 'top', width: 9 }, 'b'], sourceRevision },
    { images: [{ view: 'top' }, 'b'], _trimmed: true, sourceRevision },
  ],
  [
    'evaluate_model',
    {
      success: true,
      status: 'error',
      savedValues: '/width is 40',
      printed: 'area 2400',
      bounds: { unit: 'mm' },
      mesh: { triangles: 9 },
      kernelIssues: [{ code: 'A', message: 'b', severity: 'error', extra: 1, details: { long } }],
      sourceRevision,
    },
    {
      status: 'error',
      savedValues: '/width is 40',
      printed: 'area 2400',
      sourceRevision,
      kernelIssues: [
        {
          code: 'A',
          message: 'b',
          severity: 'error',
          details: { _trimmed: true, reason: 'details exceeded 6000 characters' },
        },
      ],
      bounds: { unit: 'mm' },
    },
  ],
])('a model is told of %s what it needs', (toolName, value, told) => {
  expect(trimStructuredResult(toolName, value as never)).toEqual(told);
});

test('details of a broken geometry are kept in part, unless that is still too long', () => {
  // 5998 and two marks make exactly 6000, which still fits.
  const exact = 'x'.repeat(5998); // with its quotation marks
  expect(trimKernelIssueDetails('A', exact)).toBe(exact);
  // `faces` isn't among the kept geometry fields, so dropping it is enough to fit.
  const geometry = { partName: 'Lid', faces: long };
  expect(trimKernelIssueDetails('GEOMETRY_INVALID', { producer: 'k', geometry })).toEqual({
    _trimmed: true,
    producer: 'k',
    geometry: { partName: 'Lid' },
  });
  // `hints` is a kept field, so the shortened details are still too long and only the reason
  // remains.
  const hints = { geometry: { hints: long } };
  expect(trimKernelIssueDetails('GEOMETRY_INVALID', hints)).toHaveProperty('reason');
});

test('pictures stay as they are, or give way to a word where a model takes none', () => {
  const picture = { type: 'image', data: 'AA==', mimeType: 'image/png' };
  const message = {
    role: 'toolResult',
    toolName: 'screenshot',
    content: [{ type: 'text', text: 'One' }, picture],
    details: { content: { images: [{}] } },
  } as never;
  // Image blocks are looked at before `details`, so the message returns untouched although its
  // structured content could be trimmed.
  expect(trimToolResultContext([message])[0]).toBe(message);
  const [blind] = trimToolResultContext([message], { allowImageBlocks: false });
  expect(blind).toMatchObject({ content: [{ text: 'One' }, { type: 'text' }] });
});
