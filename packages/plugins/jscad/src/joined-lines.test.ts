/*
 * Checks through a whole model run that the Booleans refuse the lines of a drawing.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { jscad } from './index.ts';

const drawing = `<svg viewBox="0 0 20 20" width="20mm" height="20mm"><path d="M0 0H20V20H0Z M5 5V15H15V5Z"/></svg>`;

// The lines arrive as one list, as operands of their own, and as a list beside another outline, so
// operands must be flattened before they are counted.
test.each(['union(lines)', 'subtract(...lines)', 'intersect(rectangle(), lines)'])(
  '%s says that lines are extruded first',
  async (combined) => {
    const { evaluate } = await startKernel(jscad(), {
      'a.js': `
        const { booleans, primitives } = require('@jscad/modeling');
        const { union, subtract, intersect } = booleans;
        const { rectangle } = primitives;
        const lines = require('./a.svg');
        exports.main = () => ${combined};`,
      'a.svg': drawing,
    });
    await expect(evaluate('a.js')).rejects.toMatchObject({
      issues: [{ message: expect.stringContaining('Extrude them first') }],
    });
  },
);
