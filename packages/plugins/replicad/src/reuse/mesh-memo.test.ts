/*
 * Checks when solids are meshed again and when kept meshes are let go, by running the real kernel
 * with a tracer that notes the spans. The number of face spans in a render tells how many solids
 * were meshed, and the attributes of the render span tell the size of the memo. The handle of one
 * evaluation is rendered over and over, as it is or with moved copies of its shapes.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import type { Shape3D } from 'replicad';
import { expect, test } from 'vitest';
import type { ReplicadHandle } from '../handle.ts';
import { replicad } from '../index.ts';
import * as kernel from '../kernel.ts';

/** Starts a model of three equal balls and a box, and gives what meshes it and tells of that. */
async function startBalls() {
  const { runtime } = await startKernel(replicad(), {
    'a.ts': `
      import { makeBaseBox, makeSphere } from 'replicad';
      const ball = makeSphere(5);
      export default () => [
        ...[0, 20, 40].map((x) => ball.clone().translate(x, 0, 0)),
        makeBaseBox(9, 9, 9).translate(0, 30, 0),
      ];`,
  });
  const started: string[] = [];
  const ended = new Map<string, object>();
  const startSpan = (name: string) => {
    started.push(name);
    return { end: (attributes = {}) => void ended.set(name, attributes) };
  };
  const traced = { ...runtime, tracer: { startSpan } };
  const context = await kernel.initialize({}, traced);
  const request = { entryPath: 'a.ts', parameters: {} };
  const { handle } = await kernel.evaluate(request, traced, context);
  return {
    handle,
    context,
    /** Gives how many solids were meshed, and what the memo holds. */
    async render(shown: ReplicadHandle, { includeEdges = false } = {}) {
      // Emptied first, so that spans of earlier renders aren't counted.
      started.length = 0;
      const options = { tessellation: { linearTolerance: 0.1 } };
      const content = { includeEdges };
      await kernel.render({ handle: shown, view: 'model', options, content }, traced, context);
      const meshed = started.filter((name) => name === 'replicad.tessellate.faces').length;
      return { meshed, ...(ended.get('replicad.render') as { meshMemoBytes: number }) };
    },
  };
}

/**
 * Moves clones, so that the shapes of the given handle can be rendered again.
 */
const move = ({ shapes }: ReplicadHandle, distance: number): ReplicadHandle => ({
  shapes: shapes.map((config) => ({
    ...config,
    shape: (config.shape as Shape3D).clone().translate(distance, 0, 0),
  })),
});

test('a solid is meshed again only when something else is wanted of it', async () => {
  const { handle, render } = await startBalls();
  // Two for four solids: the three balls are clones of one and differ in place alone, so they
  // share a mesh, and the box needs its own.
  expect((await render(handle)).meshed).toBe(2);
  expect((await render(handle)).meshed).toBe(0);
  expect((await render(move(handle, 7))).meshed).toBe(0);
  expect((await render(handle, { includeEdges: true })).meshed).toBe(2);
  expect((await render(handle, { includeEdges: true })).meshed).toBe(0);
  // Asking for edges doesn't push out what serves a render without them.
  expect((await render(handle)).meshed).toBe(0);
});

test('what was not used for long is let go, also of solids that stay and move', async () => {
  const { handle, context, render } = await startBalls();
  const bytes: number[] = [];
  for (let step = 0; step < 30; step += 1) {
    bytes.push((await render(move(handle, step))).meshMemoBytes);
  }
  // Each step puts the solids in another place, so the memo grows at first. By step 12 as much is
  // let go as is added, and the size stays the same up to step 29.
  expect(bytes[4]).toBeGreaterThan(bytes[0]!);
  expect(bytes[29]).toBe(bytes[12]);

  const ball = { shapes: handle.shapes.slice(0, 1) };
  for (let step = 0; step < 10; step += 1) await render(ball);
  // The box wasn't shown in ten renders and is gone, while the one ball that is left keeps the
  // mesh that all three shared.
  expect(context.meshMemo.stats()).toMatchObject({ partners: 1, evicted: 1 });
  context.meshMemo.dispose();
  expect(context.meshMemo.stats()).toMatchObject({ partners: 0, bytes: 0 });
  // A disposed memo is empty but can still be used: the ball and the box are meshed as in the
  // first render.
  expect((await render(handle)).meshed).toBe(2);
});
