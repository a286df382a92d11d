import type { KernelRuntime, NativeHandleSnapshot } from '@zorlen/runtime';
import type { SmlibKernelContext } from './context.ts';
import type { MeshableShape, ShapeConfig, SmlibHandle } from './handle.ts';
import { runAlone } from './run-alone.ts';

const FORMAT = 'qiv-smlib-handle/1';

/** A handle written out, with whatever else the handle holds. */
export type SmlibHandleSnapshot = {
  readonly format: string;
  readonly shapes: readonly ShapeSnapshot[];
  readonly [field: string]: NativeHandleSnapshot;
};

/** The metadata is all of the configuration that isn't its shape. */
type ShapeSnapshot = { readonly metadata: { readonly [field: string]: NativeHandleSnapshot } } & (
  | { readonly kind: 'brep'; readonly smb: Uint8Array }
  | { readonly kind: 'mesh'; readonly vertices: Uint8Array; readonly triangles: Uint8Array }
);

export function serializeHandle(
  { handle: { shapes, ...fields } }: { readonly handle: SmlibHandle },
  _runtime: KernelRuntime,
  context: SmlibKernelContext,
): Promise<SmlibHandleSnapshot> {
  const { Mesh, toSmb } = context.library;
  return runAlone(context, async () => ({
    ...(fields as unknown as { readonly [field: string]: NativeHandleSnapshot }),
    format: FORMAT,
    shapes: shapes.map(({ shape, ...metadata }): ShapeSnapshot => {
      const plain = JSON.parse(JSON.stringify(metadata)) as ShapeSnapshot['metadata'];
      if (!(shape instanceof Mesh)) return { kind: 'brep', smb: toSmb(shape), metadata: plain };
      return {
        kind: 'mesh',
        vertices: bytesOf(shape.vertices),
        triangles: bytesOf(shape.triangles),
        metadata: plain,
      };
    }),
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
  const { fromSmb, Mesh } = context.library;
  const restoreShape = (snapshot: ShapeSnapshot): MeshableShape => {
    if (snapshot.kind === 'brep') return fromSmb(snapshot.smb);
    const { vertices, triangles } = snapshot;
    return new Mesh(
      new Float64Array(vertices.slice().buffer),
      new Uint32Array(triangles.slice().buffer),
    );
  };
  return runAlone(context, async () => ({
    ...(fields as unknown as Pick<SmlibHandle, 'drawings'>),
    shapes: shapes.map((snapshot) => ({
      ...(snapshot.metadata as unknown as Omit<ShapeConfig, 'shape'>),
      shape: restoreShape(snapshot),
    })),
  }));
}
