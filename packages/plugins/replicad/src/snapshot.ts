/*
 * Turns a handle into plain data and back. A solid is split into its geometry, written at the
 * origin, and a matrix that says where it stands, so copies in several places share one piece of
 * bytes. Drawings go through the library's own text form. Each direction keeps a map for the
 * length of one call, which makes it write or read a shared solid once.
 */
import {
  type OpenCascadeInstance,
  readBrep,
  type TopoDS_Shape,
  writeBrep,
} from '@zorlen/opencascade';
import type { KernelRuntime, NativeHandleSnapshot } from '@zorlen/runtime';
import type { AnyShape } from 'replicad';
import type { ReplicadContext } from './context.ts';
import type {
  ReplicadHandle,
  ReplicadHandleSnapshot,
  ReplicadShapeConfig,
  ShapeSnapshot,
} from './handle.ts';
import { isDrawing } from './shapes.ts';

/**
 * Reading compares this tag exactly, so a change of the snapshot's layout needs another one.
 */
const FORMAT = 'qiv-replicad-handle/1';

/** What views and exports read of a shape besides its geometry. Whatever else a model adds needn't be plain data. */
const metadataFields = [
  'name',
  'material',
  'color',
  'opacity',
  'metalness',
  'roughness',
  'strokeType',
  'density',
  'origin',
  'resolvedInterfaces',
] as const satisfies readonly (keyof ReplicadShapeConfig)[];

/** Writes solids as binary B-rep without their meshes. Copies of one solid have the same bytes. */
export function serializeHandle(
  { handle: { shapes, ...fields } }: { readonly handle: ReplicadHandle },
  _runtime: KernelRuntime,
  { openCascade, meshMemo }: ReplicadContext,
): ReplicadHandleSnapshot {
  const solids = new Map<string, Uint8Array>();

  function writeSolid(shape: AnyShape, name: string): Uint8Array {
    // An empty location is the identity. Located gives a moved copy and leaves the model's shape
    // where it is, so the bytes don't depend on the place. Both kernel objects are freed on
    // return, also when writing fails.
    using origin = new openCascade.TopLoc_Location();
    using solid = shape.wrapped.Located(origin);
    const brep = writeBrep(openCascade, solid);
    if (!brep) throw new Error(`The shape "${name}" can't be written as B-rep.`);
    return brep;
  }

  return {
    ...fields,
    format: FORMAT,
    shapes: shapes.map((config): ShapeSnapshot => {
      const { shape } = config;
      const metadata = metadataOf(config);
      if (isDrawing(shape)) return { drawing: shape.serialize(), metadata };
      const { partnerKey, orientation, locationMatrix } = meshMemo.readOccurrence(shape);
      // Orientation is part of the key because Located keeps it, and it is written with the solid.
      // One box at three places is written once and gives three entries with the same array and
      // different placements.
      const brep = solids.getOrInsertComputed(`${partnerKey} ${orientation}`, () =>
        writeSolid(shape, config.name),
      );
      return { brep, placement: locationMatrix, metadata };
    }),
  };
}

/**
 * A field survives a snapshot only if metadataFields lists it.
 */
function metadataOf(config: ReplicadShapeConfig): ShapeSnapshot['metadata'] {
  const fields = Object.fromEntries(metadataFields.map((field) => [field, config[field]]));
  return JSON.parse(JSON.stringify(fields)) as ShapeSnapshot['metadata']; // without those that are undefined
}

export function deserializeHandle(
  { serialized }: { readonly serialized: NativeHandleSnapshot },
  _runtime: KernelRuntime,
  { epochs, openCascade, replicadLibrary }: ReplicadContext,
): Promise<ReplicadHandle> {
  const { format, shapes, ...fields } = serialized as ReplicadHandleSnapshot;
  if (format !== FORMAT) {
    throw new Error(`Unsupported replicad native-handle snapshot format: ${format}`);
  }
  // The key is the array object, not its content. Equal bytes in two arrays are read twice, which
  // costs time but gives the same shapes.
  const solids = new Map<Uint8Array, TopoDS_Shape>();

  function restoreShape(snapshot: ShapeSnapshot): ReplicadShapeConfig['shape'] {
    if ('drawing' in snapshot) return replicadLibrary.deserializeDrawing(snapshot.drawing);
    const { brep, placement } = snapshot;
    const solid = solids.getOrInsertComputed(brep, () => readBinaryBrep(openCascade, brep));
    // The solid that was read stays at the origin for the next entry, as place gives a located
    // copy.
    return replicadLibrary.cast(place(openCascade, solid, placement));
  }

  // The epoch frees what was read when a later shape is broken.
  return epochs.run(async () =>
    epochs.adopt({
      ...fields,
      shapes: shapes.map((snapshot) => ({
        ...(snapshot.metadata as unknown as Omit<ReplicadShapeConfig, 'shape'>),
        shape: restoreShape(snapshot),
      })),
    }),
  );
}

function readBinaryBrep(oc: OpenCascadeInstance, bytes: Uint8Array): TopoDS_Shape {
  const shape = readBrep(oc, bytes);
  if (!shape) throw new Error('Replicad native-handle snapshot read failed.');
  return shape;
}

type Rows = Parameters<InstanceType<OpenCascadeInstance['gp_Trsf']>['SetValues']>;

function place(
  oc: OpenCascadeInstance,
  solid: TopoDS_Shape,
  placement: readonly number[],
): TopoDS_Shape {
  using transformation = new oc.gp_Trsf();
  // SetValues takes three rows of four numbers, the shift at the end of each. The rows 1 0 0 5, 0
  // 1 0 0 and 0 0 1 0 move a solid by 5 along X. The cast hides the length from the compiler, so a
  // placement needs at least twelve numbers.
  transformation.SetValues(...(placement.slice(0, 12) as Rows));
  using location = new oc.TopLoc_Location(transformation);
  return solid.Located(location);
}
