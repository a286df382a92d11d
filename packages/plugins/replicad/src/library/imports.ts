import type { ReplicadLibrary } from './replicad-library.ts';
import { answered, type Call } from './routing.ts';
import { listenWhileReading, warnOfModel } from './warnings.ts';

const unknown = new Error('No file with these bytes was read before.');

/** What the running model reads. Those that forget to await it don't hear when it fails. */
let reads: Promise<unknown>[] = [];

/** What is still being read when a model ends would go on with solids that are freed then. */
export async function waitForImports(): Promise<void> {
  const unfinished = reads;
  reads = [];
  await Promise.all(unfinished);
}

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
  const importFile = async (imported: unknown) => {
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
    const { result: solid, warnings } = await listenWhileReading(async () => read(file));
    return remember(bytes, () => {
      warnings.forEach(warnOfModel); // also when the solid is used again
      return solid;
    });
  };
  return (imported) => {
    refuseFileName(op, imported); // not in a promise, which some models forget to await
    const reading = importFile(imported);
    reads.push(reading.catch(() => {}));
    return reading;
  };
}

/** Any other text is taken for what stands in a file. */
function refuseFileName(op: string, imported: unknown): void {
  if (typeof imported !== 'string' || !/^.+\.(step|stp|stl)$/i.test(imported)) return;
  const path = /^[./]/.test(imported) ? imported : `./${imported}`;
  throw new Error(
    `${op} takes the file itself, not its name. Write "import file from '${path}'", then "await ${op}(file)".`,
  );
}
