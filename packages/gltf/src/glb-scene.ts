import type { GLTF } from '@gltf-transform/core';

/** The modes of primitives, as glTF numbers them. */
export const LINES = 1;
export const TRIANGLES = 4;

/** What a kernel hands to `writeGlb`: plain typed arrays and glTF records, Y up and in metres. */
export interface GlbScene {
  /** The nodes in output order: a node's place in the list is its glTF node index. */
  readonly nodes: readonly GlbSceneNode[];
  /** The nodes that lie below no other, where they have another order than in the list. */
  readonly roots?: readonly number[];
  /** Nodes of a second scene, which readers leave aside unless they know of it. */
  readonly asideRoots?: readonly number[];
  readonly images?: readonly GlbSceneImage[];
  readonly textures?: readonly GLTF.ITexture[];
  readonly samplers?: readonly GLTF.ISampler[];
  readonly extensionsUsed?: readonly string[];
  /** Bytes for root extensions; each becomes a buffer view that `extensions` finds under its key. */
  readonly extraBufferViews?: readonly GlbExtraBufferView[];
  /** Makes the root extensions, given the buffer view index of each extra buffer view. */
  readonly extensions?: (bufferViews: Readonly<Record<string, number>>) => Record<string, unknown>;
  /** Called once, before the file is put together; what it throws ends the write. */
  readonly checkpoint?: () => void;
}

/** Tells the second scene from those that other programs write. */
export interface AsideExtras {
  readonly qivAside: true;
}

export interface GlbSceneNode {
  readonly name: string;
  readonly primitives: readonly GlbScenePrimitive[];
  /** A column-major affine placement without shear. */
  readonly matrix?: readonly number[];
  /** The indices of the nodes below this one. */
  readonly children?: readonly number[];
  readonly extras?: Record<string, unknown>;
}

export interface GlbScenePrimitive {
  readonly mode: GLTF.MeshPrimitiveMode;
  /** x, y, z for each vertex. */
  readonly positions: Float32Array;
  readonly normals?: Float32Array;
  readonly indices?: Uint16Array | Uint32Array;
  /** Sets of u, v for each vertex; the set's place in the list is its number. */
  readonly texCoords?: readonly Float32Array[];
  /** x, y, z, w for each vertex, w being the handedness -1 or 1. */
  readonly tangents?: Float32Array;
  /** Red, green, blue for each vertex, in linear light. They tint the material. */
  readonly colors?: Float32Array;
  readonly material: GLTF.IMaterial;
  readonly extras?: Record<string, unknown>;
}

export interface GlbSceneImage {
  readonly mimeType: string;
  readonly data: Uint8Array;
  readonly name?: string;
}

export interface GlbExtraBufferView {
  readonly key: string;
  readonly data: Uint8Array;
}
