/*
 * Checks by volume that outlines from SVG drawings extrude to proper solids, whichever way they
 * run and whether they come as a list or alone. The models run in the real kernel and load their
 * drawing with require.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { jscad } from './index.ts';
import { loadModeling } from './modeling.ts';
import type { JscadHandle } from './parts.ts';

// The hole runs against its outline in both rows, so each row has one path of either direction.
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
  // The model leaves its volume on globalThis, which the test shares. The ring has (20 × 20 − 10 ×
  // 10) × 3 = 900 cubic millimetres.
  expect((globalThis as unknown as { volume: number }).volume).toBeCloseTo(900, 1);
});

// Each text is the start of a call; the model below adds the shape and the closing bracket.
test.each(['extrudeRotate({ segments: 64 }', 'extrudeHelical({ angle: 9, height: 30 }'])(
  '%s turns an outline of a drawing as it does an area',
  async (call) => {
    // The rectangle covers the same place as the drawing, whose y axis points down: 0 to 10 there
    // becomes −10 to 0 here.
    const { evaluate } = await startKernel<JscadHandle>(jscad(), {
      'a.js': `
        const { extrusions, primitives } = require('@jscad/modeling');
        const area = primitives.rectangle({ center: [10, -5], size: [10, 10] });
        const drawing = require('./a.svg');
        exports.main = () => [area, drawing, drawing[0]].map((shape) => extrusions.${call}, shape));`,
      'a.svg': `<svg viewBox="0 0 20 20" width="20mm" height="20mm"><path d="M5 0h10v10H5z"/></svg>`,
    });
    const { measurements } = await loadModeling();
    const { parts } = await evaluate('a.js');
    const [expected, ...volumes] = parts.map(({ shape }) => measurements.measureVolume(shape));
    // Without this, three volumes that are all zero or negative would pass as equal.
    expect(expected).toBeGreaterThan(3000);
    expect(volumes).toEqual([expect.closeTo(expected!, 3), expect.closeTo(expected!, 3)]);
  },
);
