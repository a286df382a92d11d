/*
 * Pins down the SVG made from polylines: flipped y, margin, escaping, optional attributes, and the
 * error for an empty list.
 */
import { expect, test } from 'vitest';
import { renderDrawing } from './drawings.ts';

const profile = {
  name: 'profile',
  polylines: [
    [
      [1, 1],
      [11, 1, 5],
      [11, 6],
    ],
  ],
};

test('a drawing is shown with its y upwards and a margin', () => {
  // Here x runs from 1 to 11 and the flipped y from -6 to -1. The larger side is 10, so the margin
  // is 0.2 and the box measures 10.4 by 5.4.
  expect(renderDrawing([profile])).toEqual({
    format: 'svg',
    units: { length: 'mm' },
    name: 'profile',
    content:
      '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0.8 -6.2 10.4 5.4">' +
      '<path d="M1 -1 L11 -1 L11 -6" fill="none" stroke="currentColor" stroke-width="1" vector-effect="non-scaling-stroke"/></svg>',
  });
});

test('several drawings share a picture, each with its own lines', () => {
  // The point [20] has no y, which counts as 0, and the quotes in the colour have to come out
  // escaped.
  const dot = { name: 'dot', polylines: [[[20]], [[20, 2]]], color: '"red"', opacity: 0.5 };
  const { content, ...document } = renderDrawing([profile, { ...dot, strokeType: 'dashes' }]);
  expect(document).not.toHaveProperty('name');
  expect(content).toContain(
    '<path d="M20 0 M20 -2" fill="none" stroke="&quot;red&quot;" stroke-width="1" vector-effect="non-scaling-stroke" opacity="0.5" stroke-dasharray="5 5"/></svg>',
  );
  // A lone point has no extent, so its margin is taken from a side of 1.
  expect(renderDrawing([{ name: 'point', polylines: [[[3, 4]]] }]).content).toContain(
    'viewBox="2.98 -4.02 0.04 0.04"',
  );
  expect(() => renderDrawing([])).toThrow('SMLib SVG render requires at least one edge or wire.');
});
