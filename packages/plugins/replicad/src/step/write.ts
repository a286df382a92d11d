/*
 * Writes solids to a STEP file in phases, each with a span of its own. The configs become
 * products, the products become a document turned into the requested axes, and the writer puts
 * that into a scratch file whose bytes are read back. Densities and datums don't go through the
 * writer: they are gathered from the products and added to the finished bytes as text. The writer
 * is kept for each OpenCascade instance, and its settings are applied again for every file.
 */
import { lengthScaleFromMillimeters } from '@zorlen/gltf';
import { adopt, withScratchFile, type OpenCascadeInstance } from '@zorlen/opencascade';
import type { KernelRuntime } from '@zorlen/runtime';
import type {
  STEPCAFControl_Writer,
  TDocStd_Document,
  TopLoc_Location,
} from 'replicad-opencascadejs';
import { withSpan } from '../render/meshes.ts';
import type { SolidConfig } from '../shapes.ts';
import { buildDocument } from './document.ts';
import { prepareStepProducts, type StepProduct } from './products.ts';
import type { StepExportOptions } from './step-options.ts';
import { completeStepFile, type StepAdditions } from './step-text.ts';

interface StepRequest {
  readonly openCascade: OpenCascadeInstance;
  readonly tracer: KernelRuntime['tracer'];
  readonly options: StepExportOptions;
}

/** Writes shapes as a STEP assembly. The caller's epoch frees what is made for it. */
export function exportSTEP(
  configs: readonly SolidConfig[],
  { openCascade: oc, tracer, options: { coordinateSystem, unit } }: StepRequest,
): Uint8Array {
  const inPhase = <Result>(name: string, work: () => Result) => withSpan(tracer, name, {}, work);

  const products = inPhase('step.product.prepare', () => prepareStepProducts(oc, configs));
  const document = inPhase('step.document.build', () =>
    buildDocument(oc, products, createFrame(oc, coordinateSystem)),
  );
  const file = withScratchFile(oc, (path) => {
    inPhase('step.writer.perform', () => writeDocument(oc, document, unit, path));
    return inPhase('step.file.transfer', () => oc.FS.readFile(path));
  });
  // Datums are inserted as text after the writer has converted its own geometry, so their origins
  // have to be brought to the file's unit here.
  const additions = findAdditions(products, lengthScaleFromMillimeters(unit.length));
  return additions.length > 0
    ? inPhase('step.writer.finalize', () => completeStepFile(file, additions))
    : file;
}

/** What the shapes' frame is in that of the file. */
function createFrame(
  oc: OpenCascadeInstance,
  coordinateSystem: StepExportOptions['coordinateSystem'],
): TopLoc_Location {
  const turn = new oc.gp_Trsf();
  // The rows of the matrix take (x, y, z) to (x, z, -y), so the point (1, 2, 3) is written as (1,
  // 3, -2). Without this call the transformation stays the identity.
  if (coordinateSystem === 'y-up') turn.SetValues(1, 0, 0, 0, 0, 0, 1, 0, 0, -1, 0, 0);
  return new oc.TopLoc_Location(turn);
}

/**
 * One for each instance, which has no settings before its first one. Deleting a writer wouldn't free the entities of its
 * file either, which take five times the file's size.
 */
const writers = new WeakMap<OpenCascadeInstance, STEPCAFControl_Writer>();

function writeDocument(
  oc: OpenCascadeInstance,
  document: TDocStd_Document,
  unit: StepExportOptions['unit'],
  path: string,
): void {
  const writer = writers.getOrInsertComputed(oc, () => adopt(new oc.STEPCAFControl_Writer()));
  // Settings belong to the whole instance, not to one writer or file. The unit is therefore set
  // both ways each time, or millimetres would follow an export in metres.
  applySettings(oc, {
    'xstep.cascade.unit': 'MM',
    'write.step.unit': unit.length === 'meter' ? 'M' : 'MM',
  });
  writer.Init(new oc.XSControl_WorkSession(), false);
  writer.SetColorMode(true);
  writer.SetLayerMode(true);
  writer.SetNameMode(true);
  writer.SetMaterialMode(true);
  writer.SetVisualMaterialMode(true);
  writer.SetPropsMode(false);
  applySettings(oc, {
    'write.surfacecurve.mode': 1,
    'write.precision.mode': 0,
    'write.step.assembly': 2,
    'write.step.schema': 5, // AP242
    'write.stepcaf.subshapes.name': 1, // the names of interfaces
  });
  const isWritten = writer.Perform(document, path, new oc.Message_ProgressRange());
  // Comes before the check, so that a failed export lets go of its entities as well.
  writer.Init(new oc.XSControl_WorkSession(), false); // lets go of the entities
  if (!isWritten) throw new Error(WRITE_FAILED);
}

const WRITE_FAILED = 'WRITE STEP FILE FAILED.';

function applySettings(
  { Interface_Static }: OpenCascadeInstance,
  settings: Readonly<Record<string, string | number>>,
): void {
  // Text and whole numbers have setters of their own, and both return false for a setting that
  // they don't accept. Stopping there keeps a file from being written with another unit or schema
  // than the one asked for.
  for (const [name, value] of Object.entries(settings)) {
    const isApplied =
      typeof value === 'string'
        ? Interface_Static.SetCVal(name, value)
        : Interface_Static.SetIVal(name, value);
    if (!isApplied) throw new Error(`${WRITE_FAILED} The setting "${name}" was refused.`);
  }
}

/** What the writer leaves out. */
function findAdditions(products: readonly StepProduct[], scale: number): StepAdditions[] {
  // Only origins are scaled, as the axes are directions and have no unit. Products with neither a
  // density nor a datum drop out; if none is left, the caller returns the writer's bytes
  // unchanged.
  return products
    .map(({ name, density, interfaces }) => ({
      productName: name,
      density,
      datums: interfaces
        .filter((known) => known.kind === 'datum')
        .map((datum) => ({ ...datum, origin: datum.origin.map((at) => at * scale) })),
    }))
    .filter(({ density, datums }) => density !== undefined || datums.length > 0);
}
