import { fileURLToPath } from 'node:url';
import type { Bounds } from '@zorlen/gltf';
import { withoutModuleFactoryProcessListeners } from '@zorlen/runtime/kernel-services';

/** The importer, as far as it is used here. */
export interface OcctBackend {
  ReadStepFile(content: Uint8Array, settings: MeshSettings): OcctModel;
  ReadIgesFile(content: Uint8Array, settings: MeshSettings): OcctModel;
  ReadBrepFile(content: Uint8Array, settings: MeshSettings): OcctModel;
}

export interface MeshSettings {
  readonly linearUnit: 'millimeter';
  /** The linear deflection is told in millimetres, or as a part of the model's size. */
  readonly linearDeflectionType: 'absolute_value' | 'bounding_box_ratio';
  readonly linearDeflection: number;
  /** Radians. */
  readonly angularDeflection: number;
}

/** What the importer read. It has no meshes and no root when the file couldn't be read. */
export type OcctModel =
  | { readonly success: false }
  | { readonly success: true; readonly root: OcctNode; readonly meshes: readonly OcctMesh[] };

export type ReadModel = Extract<OcctModel, { success: true }>;

export interface OcctNode {
  readonly name: string;
  /** The places of its meshes in the model's list. */
  readonly meshes: readonly number[];
  readonly children: readonly OcctNode[];
}

/** In linear light. */
export type Color = readonly [red: number, green: number, blue: number];

export interface OcctMesh {
  readonly name: string;
  readonly color?: Color;
  /** That of all its faces. */
  readonly opacity?: number;
  /** Ranges of triangles, both ends included. */
  readonly brep_faces: readonly {
    readonly first: number;
    readonly last: number;
    readonly color: Color | null;
  }[];
  readonly attributes: {
    readonly position: { readonly array: ArrayLike<number> };
    readonly normal?: { readonly array: ArrayLike<number> };
  };
  readonly index: { readonly array: ArrayLike<number> };
  /** The true box of the part by itself, where its mesh ends short of that. */
  readonly bounds?: Bounds | undefined;
  /** Four rows, if the places are those of the part by itself. Copies of a part have the same arrays. */
  readonly placement?: readonly number[];
}

/** Their places in the model's list, in the order of the file. */
export const meshesBelow = ({ meshes, children }: OcctNode): number[] => [
  ...meshes,
  ...children.flatMap(meshesBelow),
];

export const occtWasmUrl = import.meta.resolve('occt-import-js/dist/occt-import-js.wasm');

/** Starts the importer. Compiling it takes longer than reading most files, so hosts do that once for all threads. */
export async function loadOcctBackend(compiled?: WebAssembly.Module): Promise<OcctBackend> {
  const { default: loadOcct } = await import('occt-import-js');
  const ignore = () => undefined;
  return withoutModuleFactoryProcessListeners(() =>
    loadOcct({
      print: ignore,
      printErr: ignore,
      locateFile: () => fileURLToPath(occtWasmUrl),
      ...(compiled && {
        instantiateWasm(imports, done) {
          // The loader looks at the answer first, and takes the instance only later.
          queueMicrotask(() => done(new WebAssembly.Instance(compiled, imports), compiled));
          return {};
        },
      }),
    }),
  );
}
