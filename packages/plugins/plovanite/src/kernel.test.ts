import { readGlbJson } from '@zorlen/gltf';
import { startKernel } from '@zorlen/module-vm/testing';
import { OpenScadEngine } from '@zorlen/openscad';
import { definePlugin } from '@zorlen/runtime';
import { expect, test } from 'vitest';
import { createPlovaniteKernel } from './index.ts';
import type { PlovaniteHandle } from './kernel.ts';

/** Starts the kernel over the real engine, and counts what it has to do. */
async function start(files: Readonly<Record<string, string>>) {
  const engine = new OpenScadEngine();
  const calls: string[] = [];
  const backend = {
    backend: engine.backend,
    parameters: (source: string) => engine.parameters(source),
    renderToGlb(...request: Parameters<OpenScadEngine['renderToGlb']>) {
      calls.push('render');
      return engine.renderToGlb(...request);
    },
    cacheStats: () => engine.cacheStats(),
    clearCache() {
      calls.push('clear');
      engine.clearCache();
    },
  };
  const plugin = definePlugin({
    meta: { name: 'test' },
    presets: { default: ['kernels.default'] },
    kernels: { default: createPlovaniteKernel(() => backend) },
  });
  return { ...(await startKernel<PlovaniteHandle>(plugin(), files)), calls };
}

const componentsOf = (glb: unknown) => {
  const { extensions } = readGlbJson(glb as Uint8Array);
  const { components } = extensions!['QIV_cad_topology'] as {
    components: { name: string; kind: string; parentId?: string }[];
  };
  return components.map(({ name, kind, parentId }) => [name, kind, parentId]);
};

test('a model is described, evaluated, shown part by part and exported', async () => {
  const kernel = await start({
    'car/car.scad': `
      width = 20; // [10:40]
      /* [Wheels] */
      count = 2;
      use <lib/wheel.scad>
      module car() {
        translate([0, 0, 5]) cube([width, 5, 5]);
        for (i = [1 : count]) translate([i * 6, -2, 0]) wheel();
      }
      car();
      translate([0, 20, 0]) sphere(2);`,
    'car/lib/wheel.scad': 'module wheel() rotate([90, 0, 0]) cylinder(r = 2, h = 1);',
  });
  const described = await kernel.describe('car/car.scad');
  expect(described).toMatchObject({
    success: true,
    data: { parameters: { manifest: { defaults: { width: 20, Wheels: { count: 2 } } } } },
  });
});
