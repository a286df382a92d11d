import {
  readLocationMatrix,
  type OpenCascadeInstance,
  type TopoDS_Shape,
} from '@zorlen/opencascade';
import {
  decodeStep,
  parseStep,
  readBodyLooks,
  usableNameOf,
  type BodyLook,
  type PartLook,
} from '@zorlen/opencascade/step-text';
import { pickByName, refused, type Named } from './pick-by-name.ts';
import type { Vector } from './vectors.ts';

/** A solid or an open shell of a STEP file, with what the file tells of it. */
export interface NamedBody {
  readonly shape: TopoDS_Shape;
  readonly look: BodyLook;
}

/** OpenCascade drops the names of faces and frames, but its shapes come in the order of the text. */
export function namedBodiesOf(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  file: Uint8Array,
): NamedBody[] {
  const looks = readBodyLooks(parseStep(decodeStep(file)));
  const solids = shapesIn(oc, shape, 'TopAbs_SOLID');
  const shells = shapesIn(oc, shape, 'TopAbs_SHELL', 'TopAbs_SOLID');
  const inOrder = [
    ...looks.filter(({ isSolid }) => isSolid),
    ...looks.filter(({ isSolid }) => !isSolid),
  ];
  const shapes = [...solids, ...shells];
  if (shapes.length === inOrder.length) {
    return shapes.map((one, index) => ({ shape: one, look: inOrder[index]! }));
  }
  for (const one of shapes) one.delete();
  throw refused('The names in this STEP file can’t be matched with its shapes.');
}

/** The bodies of a part, which may be an assembly itself. */
export function bodiesOfPart(bodies: readonly NamedBody[], name: string): readonly NamedBody[] {
  const parts = new Map<PartLook, NamedBody[]>(); // each place of a part has a record of its own
  for (const body of bodies) {
    for (const part of partsOf(body)) parts.getOrInsertComputed(part, () => []).push(body);
  }
  const named = Array.from(parts, ([part, item]) => ({ name: partNameOf(part), item }));
  return pickByName('part', name, named.filter(hasName));
}

/** An assembly around everything is the model itself, and no part of it. */
const partsOf = ({ look: { parts } }: NamedBody) => (parts.length > 1 ? parts.slice(0, -1) : parts);

const partNameOf = ({ occurrenceName, productNames }: PartLook): string | undefined =>
  [occurrenceName, ...productNames].map(usableNameOf).find(Boolean);

const hasName = <Item>(one: {
  readonly name: string | undefined;
  readonly item: Item;
}): one is Named<Item> => one.name !== undefined;

/** A face by its name, or the point where a frame has its origin. */
export function namedPlace(
  oc: OpenCascadeInstance,
  bodies: readonly NamedBody[],
  name: string,
): TopoDS_Shape {
  const places: Named<() => TopoDS_Shape>[] = [];
  const seen = new Set<PartLook>();
  for (const body of bodies) {
    for (const [index, face] of body.look.faces.entries()) {
      if (!usableNameOf(face.name)) continue;
      places.push({ name: face.name, item: () => faceOf(oc, body, index) });
    }
    const part = body.look.parts[0]!;
    if (seen.has(part)) continue;
    seen.add(part);
    for (const { name: frame, origin } of part.frames) {
      places.push({ name: frame, item: () => pointOf(oc, origin, readLocationMatrix(body.shape)) });
    }
  }
  return pickByName('face, axis or frame', name, places)();
}

function faceOf(oc: OpenCascadeInstance, { shape, look }: NamedBody, index: number): TopoDS_Shape {
  const faces = shapesIn(oc, shape, 'TopAbs_FACE');
  const isMatching = faces.length === look.faces.length;
  for (const [at, face] of faces.entries()) {
    if (at !== index || !isMatching) face.delete();
  }
  if (isMatching) return faces[index]!;
  throw refused('The names in this STEP file can’t be matched with its faces.');
}

function pointOf(
  oc: OpenCascadeInstance,
  [x, y, z]: Vector,
  placement: readonly number[],
): TopoDS_Shape {
  const [px, py, pz] = [0, 4, 8].map(
    (row) =>
      placement[row]! * x + placement[row + 1]! * y + placement[row + 2]! * z + placement[row + 3]!,
  );
  using point = new oc.gp_Pnt(px!, py!, pz!);
  using maker = new oc.BRepBuilderAPI_MakeVertex(point);
  return maker.Vertex();
}

function shapesIn(
  oc: OpenCascadeInstance,
  shape: TopoDS_Shape,
  kind: 'TopAbs_SOLID' | 'TopAbs_SHELL' | 'TopAbs_FACE',
  outside: 'TopAbs_SOLID' | 'TopAbs_SHAPE' = 'TopAbs_SHAPE',
): TopoDS_Shape[] {
  const found: TopoDS_Shape[] = [];
  using explorer = new oc.TopExp_Explorer(shape, kind, outside);
  for (; explorer.More(); explorer.Next()) found.push(explorer.Current());
  return found;
}

/** Several bodies as one shape. */
export function joinBodies(oc: OpenCascadeInstance, bodies: readonly NamedBody[]): TopoDS_Shape {
  using builder = new oc.TopoDS_Builder();
  const compound = new oc.TopoDS_Compound();
  builder.MakeCompound(compound);
  for (const { shape } of bodies) builder.Add(compound, shape);
  return compound;
}
