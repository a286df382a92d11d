import { expect, test } from 'vitest';
import { reachedCoordinates } from './motion.ts';

const mechanismOf = (limits: object) => ({
  schemaVersion: 1,
  units: { length: 'mm', angle: 'deg' },
  root: 'rail',
  links: { rail: { components: ['Rail'] }, carriage: { components: ['Carriage'] } },
  joints: {
    slide: { type: 'prismatic', parent: 'rail', child: 'carriage', axis: [1, 0, 0], limits },
  },
});

test.each([
  ['stays where it was moved to', { upper: 243 }, { slide: 242 }, { slide: 242 }],
  ['stops at the end of a rail that got shorter', { upper: 93 }, { slide: 242 }, { slide: 93 }],
  ['goes on where nothing limits it', {}, { slide: 5000 }, { slide: 5000 }],
  ['is at no place of a joint that is gone', {}, { lift: 5 }, { slide: 0 }],
])('a carriage %s', (_, limits, chosen, reached) => {
  expect({ ...reachedCoordinates(mechanismOf(limits), chosen) }).toEqual(reached);
});
