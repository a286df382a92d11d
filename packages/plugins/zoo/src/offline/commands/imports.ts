/*
 * Brings a model file into the scene as a solid. A reader chosen by the format's type makes an
 * OpenCascade shape of the bytes, which is then turned and scaled to the scene's axes and
 * millimetres. STEP has a reader of its own, while STL, OBJ and PLY all end in the STL reader,
 * which needs the joiner that has to be loaded beforehand. Formats without a reader, errors while
 * reading and models without solids are all refused with a message that names the path and the
 * type.
 */
import type { InputFormat3d } from '@kittycad/lib';
import { ObjContent } from '@zorlen/assimp-plugin/obj-content';
import { readPlyTriangles } from '@zorlen/assimp-plugin/ply';
import { messageOf } from '@zorlen/core';
import { writeStlCorners } from '@zorlen/gltf';
import { readStl, remakeSeams, withScratchFile } from '@zorlen/opencascade';
import { loadBodyJoiner, type BodyJoiner } from '@zorlen/openscad/joined-bodies';
import type { OfflineEngine } from '../offline-engine.ts';
import { badRequest } from '../errors.ts';
import { coordsTrsf } from '../export/coordinates.ts';
import { helpersFor } from '../native-helpers.ts';
import type { OpenCascadeInstance, Shape } from '../native-types.ts';
import { compose, scaling, typed } from '../native-values.ts';
import { perMillimetre } from '../units.ts';
import type { CommandHandlers } from './command-types.ts';

/**
 * The readers look this up when they are called, so their table can be built before it is loaded.
 */
let joiner: BodyJoiner;

/** Has to end before each import, since commands can't wait. */
export async function prepareImports(): Promise<void> {
  joiner = await loadBodyJoiner();
}

/** Models of other programs. */
export function importCommands(engine: OfflineEngine): CommandHandlers {
  const { oc, scene } = engine;
  return {
    import_files(id, { files: [file], format }) {
      // Only the first file is read. Without one, the command goes on with no bytes, and an error
      // then names the path as "nothing".
      const { path = 'nothing', data = [] } = file ?? {};
      const shape = readModel(oc, Uint8Array.from(data), path, format);
      scene.add({
        kind: 'solid',
        id,
        hidden: false,
        shape: inScene(oc, shape, format),
        faces: new Map(),
        edges: new Map(),
        sweeps: [],
        features: [],
      });
      return { object_id: id };
    },
  };
}

/**
 * May give undefined for a file that holds no shape. The caller reports that in the same way as an
 * empty shape.
 */
type Reader = (oc: OpenCascadeInstance, bytes: Uint8Array, name: string) => Shape | undefined;

const readers: Partial<Record<InputFormat3d['type'], Reader>> = {
  step: readStep,
  stl: (oc, bytes) => readStl(oc, bytes, joiner),
  // OpenCascade makes bodies of triangles only where it reads them from a file.
  obj: (oc, bytes) => readStl(oc, writeStlCorners(cornersInObj(bytes)), joiner),
  ply: (oc, bytes, name) =>
    readStl(oc, writeStlCorners(cornersOf(readPlyTriangles({ name, bytes }))), joiner),
};

function readModel(
  oc: OpenCascadeInstance,
  bytes: Uint8Array,
  path: string,
  { type }: InputFormat3d,
): Shape {
  const failure = `Could not import ${path} as ${type}`;
  const read = readers[type];
  if (!read)
    throw badRequest(
      `${failure}: without the remote engine, only STEP, STL, OBJ and PLY files can be.`,
    );
  let shape: Shape | undefined;
  try {
    shape = read(oc, bytes, path);
  } catch (error) {
    throw badRequest(`${failure}: ${messageOf(error)}`);
  }
  // Stands outside the try block, or else its message would be caught and get the failure text a
  // second time.
  if (!shape || helpersFor(oc).isEmpty(shape)) throw badRequest(`${failure}: it has no solids.`);
  return shape;
}

function readStep(oc: OpenCascadeInstance, bytes: Uint8Array): Shape | undefined {
  const reader = new oc.STEPControl_Reader();
  // The native reader takes a path, not bytes, so these pass through OpenCascade's own file
  // system. The reader keeps the model it has loaded, so the shapes can be made after the callback
  // has ended.
  const isRead = withScratchFile(oc, (path) => {
    oc.FS.writeFile(path, bytes);
    return reader.ReadFile(path) === 'IFSelect_RetDone';
  });
  if (!isRead) return undefined;
  // Until the roots are transferred, the reader has no shapes to count or to give.
  reader.TransferRoots(new oc.Message_ProgressRange());
  return reader.NbShapes() > 0 ? typed(oc, remakeSeams(oc, reader.OneShape())) : undefined;
}

/** Three coordinates for each corner of each triangle. */
function cornersInObj(bytes: Uint8Array): number[] {
  const content = new ObjContent(bytes);
  const parts = content.shapes.values().flatMap((shape) => shape.values());
  // The values are iterators, so each surface is only made when toArray asks for it. Those that
  // have a mode are left out of the triangles.
  const surfaces = parts
    .map((part) => content.surfaceOf(part))
    .filter(({ mode }) => mode === undefined);
  return surfaces
    .flatMap(({ positions, indices }) => cornersOf({ positions, indices: indices! }))
    .toArray();
}

interface Triangles {
  readonly positions: Float32Array;
  readonly indices: Uint32Array;
}

function cornersOf({ positions, indices }: Triangles): number[] {
  // Vertex 2, for example, takes positions 6, 7 and 8. A vertex that triangles share is repeated
  // for each of them, so 3 indices give 9 numbers.
  return indices
    .values()
    .flatMap((vertex) => positions.subarray(vertex * 3, vertex * 3 + 3))
    .toArray();
}

/** Turns a model from the axes and the unit of its file. */
function inScene(oc: OpenCascadeInstance, shape: Shape, format: InputFormat3d): Shape {
  // Formats that carry no unit count as millimetres.
  const unit = 'units' in format ? format.units : 'mm';
  const turn = 'coords' in format ? coordsTrsf(oc, format.coords)?.Inverted() : undefined;
  // In centimetres there is 0.1 to the millimetre, so the factor is 10 and a length of 3 becomes
  // 30.
  const factor = 1 / perMillimetre(unit);
  if (!turn && factor === 1) return shape;
  const change = compose(oc, [...(turn ? [turn] : []), scaling(oc, [0, 0, 0], factor)]);
  return typed(oc, new oc.BRepBuilderAPI_Transform(shape, change, true, false).Shape());
}
