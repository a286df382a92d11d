import {
  exploreShapes,
  makeCompound,
  readStep,
  remakeSeams,
  type OpenCascadeInstance,
  type StepShapes,
  type TopoDS_Shape,
} from '@zorlen/opencascade';
import type { BodyLook } from '@zorlen/opencascade/step-text';
import { areAlike, type PartLook } from './format-reader.ts';
import { linearColorOf, nameOf, opacityOf, readLooks, type ToldLooks } from './step-looks.ts';

/** The shapes of a STEP file, which the caller owns, and how its parts look. Nothing if the file is damaged, or has none. */
export function readStepParts(
  oc: OpenCascadeInstance,
  bytes: Uint8Array,
): { readonly shape: TopoDS_Shape; readonly looks: readonly PartLook[] } | undefined {
  const told = readLooks(bytes); // lets go of the text, which takes much memory, before OpenCascade reads it
  const read = readStep(oc, bytes);
  return read && { shape: remakeSeams(oc, read.whole), looks: dressParts(oc, read, told) };
}

/**
 * The solids, the open shells, and the faces that belong to neither, as one part. What has no faces is left out: broken
 * files have such shells. The caller owns the parts.
 */
export function listParts(oc: OpenCascadeInstance, shape: TopoDS_Shape): TopoDS_Shape[] {
  const own = (part: TopoDS_Shape) => part.Oriented(part.Orientation());
  const hasFaces = (part: TopoDS_Shape) => exploreShapes(oc, part, 'TopAbs_FACE').some(() => true);
  const rest = makeCompound(oc, exploreShapes(oc, shape, 'TopAbs_FACE', 'TopAbs_SHELL'));
  return [
    ...exploreShapes(oc, shape, 'TopAbs_SOLID').filter(hasFaces).map(own),
    ...exploreShapes(oc, shape, 'TopAbs_SHELL', 'TopAbs_SOLID').filter(hasFaces).map(own),
    ...(rest.NbChildren() > 0 ? [rest] : []),
  ];
}

/**
 * Gives each part the name and the colours that the text tells of it. OpenCascade knows what it has made of each solid
 * and each face of the text. It divides some, and mends others.
 */
function dressParts(
  oc: OpenCascadeInstance,
  read: StepShapes,
  { looks, places }: ToldLooks,
): PartLook[] {
  using origin = new oc.TopLoc_Location();
  using known = new oc.TopTools_IndexedMapOfShape();
  /** Copies of one shape have one number. */
  const numberOf = (shape: TopoDS_Shape) => {
    using unplaced = shape.Located(origin);
    return known.Add(unplaced);
  };
  const facesOf = (shape: TopoDS_Shape | undefined) =>
    shape ? exploreShapes(oc, shape, 'TopAbs_FACE').map(numberOf).toArray() : [];
  const find = (item: number) => {
    const place = places.get(item); // broken files name faces that they lack
    return place === undefined ? undefined : read.find(item, place);
  };

  const looksOfBodies = new Map<number, BodyLook[]>();
  for (const [item, copies] of Map.groupBy(looks, (look) => look.item)) {
    const body = find(item);
    for (const part of body ? listParts(oc, body) : [])
      looksOfBodies.set(numberOf(part), [...copies]);
  }
  const facesOfItems = new Map<number, number[][]>();
  const facesOfBodies = new Map<number, number[]>();
  return listParts(oc, read.whole).map((part) => {
    const body = numberOf(part);
    const copies = looksOfBodies.get(body) ?? [];
    const look = copies.length > 1 ? copies.shift() : copies[0]; // both list the copies in one order
    if (!look) return {};
    const name = nameOf(look);
    const opacity = opacityOf(look);
    const colors = look.faces.map((face) => linearColorOf(face.color));
    if (areAlike(colors)) return { name, color: colors[0], opacity };
    const told = facesOfItems.getOrInsertComputed(look.item, () =>
      look.faces.map(({ item }) => facesOf(find(item))),
    );
    const colorOf = new Map(told.flatMap((faces, at) => faces.map((face) => [face, colors[at]])));
    const faces = facesOfBodies.getOrInsertComputed(body, () => facesOf(part));
    const own = faces.map((face) => colorOf.get(face));
    return areAlike(own) ? { name, color: own[0], opacity } : { name, opacity, faces: own };
  });
}
