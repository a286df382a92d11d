import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { jscad } from './index.ts';

test.each([
  ['clockwise', 'M0 0H20V20H0Z M5 5V15H15V5Z'],
  ['counter-clockwise', 'M0 0V20H20V0Z M5 5H15V15H5Z'],
])('a hole is cut into what is extruded from a drawing whose outline runs %s', async (_, data) => {
  const { evaluate, render } = await startKernel(jscad(), {
    'a.js': `
      const { booleans, extrusions, measurements } = require('@jscad/modeling');
      exports.main = () => {
        const [plate, hole] = extrusions.extrudeLinear({ height: 3 }, require('./a.svg'));
        const ring = booleans.subtract(plate, hole);
        globalThis.volume = measurements.measureVolume(ring);
        return ring;
      };`,
    'a.svg': `<svg viewBox="0 0 20 20" width="20mm" height="20mm"><path d="${data}"/></svg>`,
  });
  const { issues } = await render(await evaluate('a.js'));
  expect(issues).toEqual([]);
  expect((globalThis as unknown as { volume: number }).volume).toBeCloseTo(900, 1);
});
