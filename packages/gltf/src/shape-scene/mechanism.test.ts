/*
 * Converts a two-link hinge mechanism against different sets of returned shapes, and compares the
 * components of the moving link and the messages reported.
 */
import { expect, test } from 'vitest';
import { convertMechanism } from './mechanism.ts';

const noSuch = (name: string) => expect.stringContaining(`No returned shape is named "${name}".`);

// The columns after the title are the returned shapes, the shapes of the base, those of the lid,
// the lid's expected components and the expected messages.
test.each([
  ['a part of it alone', ['Lid'], ['Box'], ['Lid'], undefined, []],
  ['a part of it alone, without its name', ['Shape'], ['Box'], ['Lid'], undefined, []],
  ['a part that moves by itself', ['Lid'], [], ['Lid'], ['Lid'], []],
  ['such a part under another name', ['Lid'], [], ['lid'], undefined, [noSuch('lid')]],
  ['some of its parts', ['Lid', 'Knob'], ['Box'], ['Lid', 'Knob'], undefined, [noSuch('Box')]],
])('a mechanism for %s', (_, returned, base, lid, moved, messages) => {
  const about = { origin: [0, 0, 0], axis: [0, 0, 1] };
  const told: string[] = [];
  const mechanism = convertMechanism({
    kernelId: 'any',
    value: {
      schemaVersion: 1,
      units: { length: 'mm', angle: 'deg' },
      root: 'base',
      links: { base: { shapes: base }, lid: { shapes: lid } },
      joints: { hinge: { type: 'revolute', parent: 'base', child: 'lid', ...about } },
    },
    componentIds: new Map(returned.map((name) => [name, name])),
    transformOptions: {},
    onIssues: (issues) => told.push(...issues.map(({ message }) => message)),
  });
  // A mechanism that is left out also gives undefined here, so only the messages tell a part shown
  // alone from a faulty mechanism.
  expect(mechanism?.links['lid']?.components).toEqual(moved);
  expect(told).toEqual(messages);
});
