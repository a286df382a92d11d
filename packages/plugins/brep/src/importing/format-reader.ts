import type { Color, MeshSettings, OcctMesh, ReadModel } from './load-occt-backend.ts';

/** Reads and meshes files of one format. Gives nothing where one is damaged, or has no shapes. */
export type FormatReader = (
  bytes: Uint8Array,
  request: ReadRequest,
) => Promise<ReadResult | undefined>;

export interface ReadRequest {
  readonly mesh: MeshSettings;
  /** What the file was read to before. */
  readonly shapes?: ReadShapes | undefined;
  /** The build of OpenCascade that reads the format, if somebody has compiled it. */
  readonly compiled?: WebAssembly.Module | undefined;
}

export interface ReadResult {
  readonly model: ReadModel;
  /** For the next time that the file is meshed. */
  readonly shapes?: ReadShapes | undefined;
}

/** What a file was read to, which takes far longer than meshing that. */
export interface ReadShapes {
  /** The shapes as a BREP file. */
  readonly brep: Uint8Array;
  /** Another BREP file with the lines beside the shapes, where the first one lacks them. */
  readonly lines?: Uint8Array;
  /** How its parts look, in the order of their meshes. */
  readonly looks: readonly PartLook[];
}

export interface PartLook {
  readonly name?: string | undefined;
  readonly color?: Color | undefined;
  readonly opacity?: number | undefined;
  /** The colours of the faces, where they differ. */
  readonly faces?: readonly (Color | undefined)[];
}

export const areAlike = (colors: readonly (Color | undefined)[]): boolean =>
  colors.every((color) => String(color) === String(colors[0]));

export function withLooks(model: ReadModel, looks: readonly PartLook[]): ReadModel {
  return { ...model, meshes: model.meshes.map((mesh, index) => dress(mesh, looks[index])) };
}

function dress(
  mesh: OcctMesh,
  { name = mesh.name, color, opacity, faces }: PartLook = {},
): OcctMesh {
  return {
    ...mesh,
    name,
    ...(color && { color }),
    ...(opacity !== undefined && { opacity }),
    ...(faces && {
      brep_faces: mesh.brep_faces.map((face, at) => ({ ...face, color: faces[at] ?? null })),
    }),
  };
}
