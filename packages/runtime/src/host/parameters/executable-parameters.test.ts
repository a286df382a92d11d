/*
 * Tests which numbers reach the kernel when parameters come as texts with units, from a saved file
 * or from middleware. Each test starts a host with a box model whose drawing is as wide as the
 * number in `a.box` times the `scale` parameter, so the width shows what the kernel was given. Two
 * middlewares are set up here: one adds a unit to the model's description, the other reads saved
 * values. The last tests look at values that are refused or left out.
 */
import { compileParameterManifest } from '@zorlen/parameters';
import { expect, test } from 'vitest';
import { createKernelSuccess } from '../../contracts/results.ts';
import { defineMiddlewareV2 } from '../../plugins/capability-factories.ts';
import { startHost } from '../fixtures/start-host.ts';

const source = { path: 'a.box' };

/** Says that the model counts its scale in millimetres. */
const unitOfScale = defineMiddlewareV2({
  id: 'unit',
  name: 'Unit',
  // The manifest is compiled anew from the kernel's own declaration, with a binding that gives
  // `/scale` its unit. Scope, source and identity are passed on, and a failed description goes
  // back untouched.
  async wrapDescribe(input, handler) {
    const result = await handler(input);
    if (!result.success) return result;
    const { schema, resources, defaults, scope, source, identity } = result.data.parameters;
    const declaration = { schema, resources, defaults, bindings: { '/scale': { unit: 'mm' } } };
    const parameters = await compileParameterManifest({ declaration, scope, source, ...identity });
    return createKernelSuccess({ parameters });
  },
});

/** Lays the values of a file under those of the caller. */
const savedValues = defineMiddlewareV2({
  id: 'saved',
  name: 'Saved values',
  resolve: ({ entryPath }) => [{ path: `${entryPath}.json` }],
  async wrapEvaluate(input, handler, { filesystem }) {
    // The read isn't guarded, so a test that uses this middleware has to supply the JSON file.
    const saved = JSON.parse(await filesystem.readFile(`${input.entryPath}.json`, 'utf8'));
    // The caller's values are spread last and win over the saved ones.
    return handler({ ...input, parameters: { ...saved, ...input.parameters } });
  },
});

const drawing = (width: number) => ({
  rendering: { artifact: { content: `<svg width="${width}" fill="black"/>` } },
});

test('a kernel gets numbers in its own units, and saved values where nobody gives others', async () => {
  const { client, files, kernel } = await startHost({
    files: { 'a.box': '3', 'a.box.json': '{ "scale": "1 cm" }' },
    runtime: { middleware: [savedValues(), unitOfScale()] },
  });
  const document = client.open({ source, watch: false });
  const view = document.view({ view: 'drawing' });
  // The saved "1 cm" is 10 in the model's millimetres, and 3 times 10 is 30.
  expect(await view.read()).toMatchObject(drawing(30));
  await document.update({ parameters: { scale: '2 mm' } });
  expect(await view.read()).toMatchObject(drawing(6));
  // Nothing is watched here, so the new file counts only from the next update on. That update
  // drops the caller's scale, and 3 times 7 is 21.
  await files.writeFile('a.box.json', '{ "scale": 7 }');
  await document.update({ parameters: {} });
  expect(await view.read()).toMatchObject(drawing(21));
  // One evaluation for each width so far: 30, 6 and 21.
  expect(kernel.calls.filter((call) => call.startsWith('evaluate'))).toHaveLength(3);

  // A mass can't be converted to millimetres.
  await document.update({ parameters: { scale: '2 kg' } });
  expect(await document.evaluation()).toMatchObject({ evaluation: { success: false } });
});

test('middleware can ask what the model takes when nobody says', async () => {
  const doubled = defineMiddlewareV2({
    id: 'doubled',
    name: 'Doubled',
    async wrapEvaluate(input, handler, { describe }) {
      const described = await describe();
      if (!described.success) return described;
      // The default scale is 1, so the kernel gets 2 and draws 3 times 2.
      return handler({
        ...input,
        parameters: { scale: 2 * Number(described.data.defaults.scale) },
      });
    },
  });
  const { client } = await startHost({
    files: { 'a.box': '3' },
    runtime: { middleware: [doubled()] },
  });
  const view = client.open({ source }).view({ view: 'drawing' });
  expect(await view.read()).toMatchObject(drawing(6));
});

test('a unit is refused where the model takes a plain number', async () => {
  // Without the unit middleware the model's scale stays a bare number.
  const { client } = await startHost({ files: { 'a.box': '3' } });
  const document = client.open({ source, parameters: { scale: '12 mm' } });
  const message = 'Parameter /scale has no unit, so "12 mm" can\'t be read. Give a number alone.';
  expect(await document.evaluation()).toMatchObject({
    evaluation: { success: false, issues: [{ message }] },
  });
});

test('what the model no longer has is left out where its edits are followed, and else refused', async () => {
  const { client } = await startHost({ files: { 'a.box': '3' } });
  const parameters = { scale: 2, height: 5 };
  // `watch` is left out here, which makes the document follow edits. The unknown `height` then
  // doesn't stop the build.
  const followed = client.open({ source, parameters });
  expect(await followed.view({ view: 'drawing' }).read()).toMatchObject(drawing(6));
  // The list is dropped with a notice, and the evaluation still succeeds.
  await followed.update({ parameters: { scale: [4] } });
  expect(await followed.evaluation()).toMatchObject({
    evaluation: {
      success: true,
      issues: [{ message: 'The value of /scale is not used: a list is not a number.' }],
    },
  });
  const code = 'PARAMETERS_INVALID';
  const document = client.open({ source, parameters, watch: false });
  expect(await document.evaluation()).toMatchObject({
    evaluation: {
      success: false,
      issues: [{ code, message: 'a.box declares no parameter "height", only scale.' }],
    },
  });
  // An update replaces the parameters as a whole, so `height` is gone and only the list is
  // complained about.
  await document.update({ parameters: { scale: [4] } });
  expect(await document.evaluation()).toMatchObject({
    evaluation: { success: false, issues: [{ code, message: '/scale: a list is not a number' }] },
  });
});
