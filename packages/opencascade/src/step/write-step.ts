/*
 * Turns solids into the bytes of a STEP file, in phases that depend on each other's results. The
 * prepared products feed both the document and the completion of the finished file, so the two
 * agree on them. Between these, OpenCascade writes the document to a scratch path, from which the
 * bytes are read back. The chosen axes enter with the document's frame, the unit with the writer's
 * settings and again as a length scale at completion.
 */
import { lengthScaleFromMillimeters } from '@zorlen/gltf';
import type { KernelRuntime } from '@zorlen/runtime';
import type { TDocStd_Document, TopLoc_Location } from 'replicad-opencascadejs';
import { withScratchFile } from '../brep-bytes.ts';
import type { OpenCascadeInstance } from '../instance.ts';
import { completeStepFile } from './complete-file.ts';
import { buildDocument } from './document.ts';
import { prepareStepProducts } from './products.ts';
import { stepExportOptionsSchema, type StepExportOptions } from './step-options.ts';
import type { StepSolid } from './step-solid.ts';

interface StepRequest {
  readonly openCascade: OpenCascadeInstance;
  readonly tracer?: KernelRuntime['tracer'];
  readonly options?: StepExportOptions;
}

/** Writes shapes as a STEP assembly. The caller's scope frees what is made for it. */
export function writeStep(
  solids: readonly StepSolid[],
  { openCascade: oc, tracer, options = stepExportOptionsSchema.parse({}) }: StepRequest,
): Uint8Array {
  const { coordinateSystem, unit } = options;
  // The span ends in `finally`, so a phase that throws is closed too, and its error goes on to the
  // caller. Without a tracer the work simply runs.
  const inPhase = <Result>(name: string, work: () => Result): Result => {
    const span = tracer?.startSpan(name);
    try {
      return work();
    } finally {
      span?.end();
    }
  };

  const products = inPhase('step.product.prepare', () => prepareStepProducts(oc, solids));
  const document = inPhase('step.document.build', () =>
    buildDocument(oc, products, createFrame(oc, coordinateSystem)),
  );
  const file = withScratchFile(oc, (path) => {
    inPhase('step.writer.perform', () => writeDocument(oc, document, unit, path));
    return inPhase('step.file.transfer', () => oc.FS.readFile(path));
  });
  return inPhase('step.writer.finalize', () =>
    completeStepFile(file, products, lengthScaleFromMillimeters(unit.length)),
  );
}

/** What the shapes' frame is in that of the file. */
function createFrame(
  oc: OpenCascadeInstance,
  coordinateSystem: StepExportOptions['coordinateSystem'],
): TopLoc_Location {
  const turn = new oc.gp_Trsf();
  // The rows give x, z and -y: a point at (1, 2, 3) goes to (1, 3, -2), and what pointed along z
  // points along y. Other systems keep the identity.
  if (coordinateSystem === 'y-up') turn.SetValues(1, 0, 0, 0, 0, 0, 1, 0, 0, -1, 0, 0);
  return new oc.TopLoc_Location(turn);
}

function writeDocument(
  oc: OpenCascadeInstance,
  document: TDocStd_Document,
  unit: StepExportOptions['unit'],
  path: string,
): void {
  const writer = new oc.STEPCAFControl_Writer(); // an instance has no settings before its first one
  // These settings are static, shared by all writers of the instance, so each write sets them
  // anew.
  applySettings(oc, {
    'xstep.cascade.unit': 'MM',
    'write.step.unit': unit.length === 'meter' ? 'M' : 'MM',
    'write.surfacecurve.mode': 1,
    'write.precision.mode': 0,
    'write.step.assembly': 2,
    'write.step.schema': 5, // AP242
    'write.stepcaf.subshapes.name': 1, // the names of interfaces
  });
  writer.Init(new oc.XSControl_WorkSession(), false);
  const isWritten = writer.Perform(document, path, new oc.Message_ProgressRange());
  // Deleting a writer doesn't free the file's entities, which take five times the file's size.
  writer.Init(new oc.XSControl_WorkSession(), false);
  // Thrown only after the second `Init`, so that a refused write lets go of its entities as well.
  if (!isWritten) throw new Error(WRITE_FAILED);
}

const WRITE_FAILED = 'WRITE STEP FILE FAILED.';

function applySettings(
  { Interface_Static }: OpenCascadeInstance,
  settings: Readonly<Record<string, string | number>>,
): void {
  for (const [name, value] of Object.entries(settings)) {
    const isApplied =
      typeof value === 'string'
        ? Interface_Static.SetCVal(name, value)
        : Interface_Static.SetIVal(name, value);
    // A refused setting stops the export, as the file would otherwise be written with another
    // value. Those set before it stay set.
    if (!isApplied) throw new Error(`${WRITE_FAILED} The setting "${name}" was refused.`);
  }
}
