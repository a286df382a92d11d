import type { ReplicadLibrary } from './replicad-library.ts';
import { answered, type Call } from './routing.ts';

const unknown = new Error('No file with these bytes was read before.');

/** Reads a file only once, and lets its solids be known by its bytes, which are also what a model's import gives. */
export function answerImport({ getOC }: ReplicadLibrary, op: string, read: Call): Call {
  const remember = answered(
    op,
    (_, find) => (find as () => unknown)(),
    (hooks, _, [bytes, find]) =>
      hooks.operation({
        op,
        args: [bytes],
        compute: find as () => unknown,
        deterministicErrors: false,
      }),
  );
  return async (imported) => {
    const file =
      imported instanceof Blob ? imported : new Blob([imported as Uint8Array<ArrayBuffer>]);
    const bytes = new Uint8Array(await file.arrayBuffer());
    try {
      return remember(bytes, () => {
        throw unknown;
      });
    } catch (error) {
      if (error !== unknown) throw error;
    }
    getOC().Interface_Static.SetCVal('xstep.cascade.unit', 'MM'); // an export may have left another
    const solid = await read(file);
    return remember(bytes, () => solid);
  };
}
