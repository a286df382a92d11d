/*
 * Resolves links written as shape names against a fixed table of two shapes, and checks both the
 * resulting mechanism and the faults with their paths.
 */
import { expect, test } from 'vitest';
import { resolveMechanismComponents } from './components.ts';
import { box } from './fixtures/mechanisms.ts';

const componentIds = new Map([
  ['Box', 'c1'],
  ['Lid', 'c2'],
]);
/**
 * Only the links vary. The other members come from `box`, whose own links already name c1 and c2,
 * so a correct result equals `box` itself.
 */
const resolve = (links: unknown) =>
  resolveMechanismComponents({ source: { ...box, links }, componentIds });

test('names the components that shapes became', () => {
  const result = resolve({ base: { shapes: ['Box'] }, lid: { shapes: ['Lid'] } });
  expect(result).toEqual({ status: 'resolved', mechanism: box });
});

// The second row shows that admission's faults are translated too: admission sees components, yet
// the path names `shapes`, at the same index.
test.for<[name: string, links: unknown, issues: string[]]>([
  [
    'links that are not authored as shapes',
    { base: { shapes: ['Box'], components: [] }, lid: { shapes: ['lid', 2, 'toString'] } },
    [
      '/links/base An authored link must be an object { shapes: string[] } naming returned shapes.',
      '/links/lid/shapes/0 No returned shape is named "lid".',
      '/links/lid/shapes/1 A shape name must be a string.',
      '/links/lid/shapes/2 No returned shape is named "toString".',
    ],
  ],
  [
    'a shape in two links, where the author wrote it',
    { base: { shapes: ['Box'] }, lid: { shapes: ['Lid', 'Box'] } },
    ['/links/lid/shapes/1 Component "c1" is already carried by link "base".'],
  ],
  ['no links', 1, ['/links Links must be an object keyed by link id.']],
])('refuses %s', ([, links, expected]) => {
  const result = resolve(links);
  const issues = result.status === 'invalid' ? result.issues : [];
  expect(issues.map(({ path, message }) => `${path} ${message}`)).toEqual(expected);
});
