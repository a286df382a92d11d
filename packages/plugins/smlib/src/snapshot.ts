/*
 * Writes a handle out as plain data and makes its shapes again from that. Bodies are stored as the
 * bytes of their unplaced solid with a placement, and meshes as raw arrays; all other fields go
 * along unchanged or as JSON. The two directions mirror each other, so a change to one needs the
 * same change in the other. Both run through runAlone, as they make kernel objects.
 */
import type { CellLabel } from '@zorlen/kestrelio/host';
import type { KernelRuntime, NativeHandleSnapshot } from '@zorlen/runtime';
import type { SmlibKernelContext } from './context.ts';
import type { Body, MeshableShape, ShapeConfig, SmlibHandle } from './handle.ts';
import { runAlone } from './run-alone.ts';

/**
 * Snapshots are accepted only if this text matches exactly. A change of layout needs a new value,
 * or old snapshots would be read in the wrong way.
 */
const FORMAT = 'qiv-smlib-handle/1';

/** A handle written out, with whatever else the handle holds. */
export type SmlibHandleSnapshot = {
  readonly format: string;
  readonly shapes: readonly ShapeSnapshot[];
  readonly [field: string]: NativeHandleSnapshot;
};

/** The metadata is all of the configuration that isn't its shape. */
type ShapeSnapshot = { readonly metadata: { readonly [field: string]: NativeHandleSnapshot } } & (
  | {
      readonly kind: 'brep';
      /** The body in its solid's own frame: copies of one solid have the same bytes, which are stored once. */
      readonly smb: Uint8Array;
      /** Where the body stands: a matrix of four rows. */
      readonly placement: readonly number[];
      /** The names and colours of a merged part's cells. */
      readonly cells: readonly CellLabel[] | null;
    }
  | {
      readonly kind: 'mesh';
      /**
       * The bytes don't tell their element type. The reader takes vertices as 64-bit floats,
       * triangles as 32-bit unsigned integers and normals as 32-bit floats.
       */
      readonly vertices: Uint8Array;
      readonly triangles: Uint8Array;
      readonly normals: Uint8Array | null;
    }
);

export function serializeHandle(
  { handle: { shapes, ...fields } }: { readonly handle: SmlibHandle },
  _runtime: KernelRuntime,
  context: SmlibKernelContext,
): Promise<SmlibHandleSnapshot> {
  const { Face, Mesh, Part, toSmb } = context.library;
  const { k, _cellLabelsOf } = context.host;
  const solids = new Map<string, Uint8Array>();

  function writeShape(shape: MeshableShape) {
    if (shape instanceof Mesh) {
      const { vertices, triangles, normals } = shape;
      return {
        kind: 'mesh',
        vertices: bytesOf(vertices),
        triangles: bytesOf(triangles),
        normals: normals && bytesOf(normals),
      } as const;
    }
    const body = shape instanceof Face ? shape.toShell() : shape;
    const [solid, placement] = k.brep_prototype(body._brep);
    const colors = JSON.stringify(k.face_attrs(body._brep)); // copies may differ in those
    // A thousand copies of one box in the same colours call toSmb once and share one array, each
    // with its own placement.
    const smb = solids.getOrInsertComputed(`${solid} ${colors}`, () =>
      toSmb(body._like(k.unplaced_brep(body._brep))),
    );
    // Labels belong to the single body, so they stay outside the shared bytes.
    const cells = body instanceof Part ? _cellLabelsOf(body) : null;
    return { kind: 'brep', smb, placement, cells } as const;
  }

  // Format and shapes come after the spread, so a field of the handle can't replace them.
  return runAlone(context, async () => ({
    ...(fields as unknown as { readonly [field: string]: NativeHandleSnapshot }),
    format: FORMAT,
    shapes: shapes.map(({ shape, ...metadata }) => ({
      ...writeShape(shape),
      metadata: JSON.parse(JSON.stringify(metadata)) as ShapeSnapshot['metadata'],
    })),
  }));
}

function bytesOf({ buffer, byteOffset, byteLength }: ArrayBufferView): Uint8Array {
  return new Uint8Array(buffer, byteOffset, byteLength).slice(); // models may change a mesh
}

/** Makes the shapes anew, without running the model. */
export function deserializeHandle(
  { serialized }: { readonly serialized: NativeHandleSnapshot },
  _runtime: KernelRuntime,
  context: SmlibKernelContext,
): Promise<SmlibHandle> {
  const { format, shapes, ...fields } = serialized as SmlibHandleSnapshot;
  if (format !== FORMAT) {
    throw new Error(`Unsupported SMLib native-handle snapshot format: ${format}`);
  }
  const { fromSmb, Mesh, Part } = context.library;
  // The key is the array object, not its contents: copies that still share one array are read
  // once, while equal bytes in separate arrays are read again.
  const solids = new Map<Uint8Array, Body>();

  function restoreShape(snapshot: ShapeSnapshot): MeshableShape {
    if (snapshot.kind === 'mesh') {
      const { vertices, triangles, normals } = snapshot;
      // The slice gives a buffer that starts at 0 and has the exact length. The bytes may be a
      // view into a larger buffer, and `buffer` alone would take in all of it.
      return new Mesh(
        new Float64Array(vertices.slice().buffer),
        new Uint32Array(triangles.slice().buffer),
        normals && new Float32Array(normals.slice().buffer),
      );
    }
    const { smb, placement, cells } = snapshot;
    // The body in the map serves each copy, so the placement has to go to a new body and leave
    // that one where it is.
    const body = solids.getOrInsertComputed(smb, () => fromSmb(smb))._transformed(placement);
    if (cells && body instanceof Part) context.host._labelCells(body, cells);
    return body;
  }

  const restore = async () => ({
    ...(fields as unknown as Pick<SmlibHandle, 'drawings'>),
    shapes: shapes.map((snapshot) => ({
      ...(snapshot.metadata as unknown as Omit<ShapeConfig, 'shape'>),
      shape: restoreShape(snapshot),
    })),
  });
  // Without this `keep`, the restored bodies would be freed as the turn ends, and the handle would
  // hold dead shapes.
  return runAlone(context, restore, (handle) => handle.shapes);
}
