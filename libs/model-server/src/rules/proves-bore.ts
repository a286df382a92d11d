/*
 * Plays a model that keeps no state of its own: each request is matched against the tool results
 * it carries, and the first step without a result becomes the next answer. The steps are to write
 * a test, run it, edit `plate.ts` by what the test measured, and run the test again.
 */
import { resultOf, wishOf } from '../model-request.ts';
import type { Rule } from '../model-server.ts';

/**
 * Does what "prove that the bore is 8 mm" asks for: it writes a test, and changes the model by what the test measured.
 */
export const provesBore: Rule = (request) => {
  // The number stays text, so "bore is 8 mm" puts `8` into the test and the edit just as it was
  // typed.
  const wanted = /bore is (\d+(?:\.\d+)?) mm/.exec(wishOf(request))?.[1];
  if (wanted === undefined) return undefined;
  if (!resultOf(request, 'create_file')) {
    const content = testOf(wanted);
    return { calls: [{ name: 'create_file', input: { targetFile: 'plate.metrova.ts', content } }] };
  }
  const tested = resultOf(request, 'test_model');
  if (!tested) return { calls: [{ name: 'test_model', input: {} }] };
  if (tested.runStatus === 'passed')
    return { text: `The bore is ${wanted} mm now, and a test proves it.` };

  const [failure] = tested.failures ?? [];
  const measured = /the nearest has (\S+) mm/.exec(failure?.reason)?.[1];
  // Only a geometry failure that names the nearest size leads to an edit; anything else ends the
  // turn with the reason.
  if (failure?.category !== 'geometry' || measured === undefined) {
    return { text: `This is not decided: ${failure?.reason ?? tested.message}` };
  }
  if (resultOf(request, 'edit_file'))
    return { calls: [{ name: 'test_model', input: { files: ['plate.metrova.ts'] } }] };
  // Measured 6 and wanted 8 give `bore = 6;` and `bore = 8;`.
  const [oldString, newString] = [measured, wanted].map((bore) => `bore = ${bore};`);
  return {
    calls: [{ name: 'edit_file', input: { targetFile: 'plate.ts', oldString, newString } }],
  };
};

const testOf = (diameter: string) => `import { expectGeo, loadModel, test } from 'metrova';

test('the bore is ${diameter} mm', async () => {
  const plate = await loadModel({ file: 'plate.ts', format: 'step' });
  expectGeo(plate).toHaveCylinder({ diameter: ${diameter}, kind: 'hole' });
});

test('the plate can be printed', async () => {
  expectGeo(await loadModel({ file: 'plate.ts' })).toBeClosed();
});
`;
