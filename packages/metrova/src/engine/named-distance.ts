/*
 * Measures the shortest distance between two named parts of a STEP assembly and returns it as a
 * fact with the hash of the measured bytes. The bytes become a flat list of placed parts, each
 * name is resolved to the path of one part, and the path leads back to the shape that is measured.
 * An unreadable file, a name that fits no single part and a failed measurement come back as
 * refused results with the request's id. Measurements share one OpenCascade build, which the first
 * of them starts.
 */
import type {
  TDF_Label,
  TopLoc_Location,
  TopoDS_Shape,
} from '@bitbybit-dev/occt/bitbybit-dev-occt/bitbybit-dev-occt.js';
import { contentDigestOf, messageOf } from '@zorlen/core';
import { startSecondOcctBuild, type SecondOcctBuild } from '@zorlen/opencascade';
import { tellNames } from '../evidence/pick-by-name.ts';
import { findClosestPoints } from './closest-points.ts';

export interface NamedDistanceRequest {
  readonly id: number;
  /** A STEP file whose model has Y up. */
  readonly source: { readonly bytes: Uint8Array };
  readonly occurrences: readonly [{ readonly name: string }, { readonly name: string }];
}

/**
 * The path joins the label tags from the top of the document down, such as "/1/2", so it tells
 * apart two parts with the same name. The name is null where the label has none.
 */
export interface OccurrenceRow {
  readonly occurrencePath: string;
  readonly instanceName: string | null;
}

/** Measures the smallest distance between two named parts of an assembly, on its exact surfaces. */
export async function measureNamedDistance({ id, source, occurrences }: NamedDistanceRequest) {
  // The message may list names from the file, so it is cut to 4096 characters.
  const refused = (code: 'unsupported-evidence' | 'invalid-selection', message: string) => ({
    id,
    result: { status: 'refused', code, message: message.slice(0, 4096) },
  });
  // Stands outside the try, so that a build that doesn't start rejects the call and isn't reported
  // as an unreadable file.
  const oc = await startAssemblyBuild();
  let parts: readonly Part[];
  try {
    parts = readParts(oc, source.bytes);
  } catch (error) {
    return refused('unsupported-evidence', `The STEP file can’t be read. ${messageOf(error)}`);
  }
  // Instance names win over product names, for each request name on its own. If two instances are
  // called "J1", the name stays ambiguous and is refused, even if just one product is called "J1"
  // as well.
  const paths = occurrences.map(({ name }) => {
    const isInstance = parts.some(({ instanceName }) => instanceName === name);
    return namedPath(isInstance ? parts : parts.map(asProduct), name);
  });
  const missing = occurrences.find((_, index) => paths[index] === undefined);
  if (missing) {
    // Null and empty names both turn into an empty array here, which flatMap drops.
    const names = parts.flatMap(({ instanceName }) => instanceName || []);
    const message = `The model has no single part named "${missing.name}". ${tellNames(names)}`;
    return refused('invalid-selection', message);
  }
  // Both paths are defined after the check above, and each came from a row of parts, so find meets
  // its part.
  const [one, other] = paths.map((path) => parts.find((part) => part.occurrencePath === path)!);
  const closest = findClosestPoints(oc, one!.shape, other!.shape);
  if (!closest) return refused('unsupported-evidence', 'No distance could be found.');
  // Turns Y up into Z up: (1, 2, 3) becomes [1, -3, 2], with the height 2 now last. This is a
  // rotation, so the distance needs no change.
  const points = closest.points.map((point) => [point.X(), -point.Z(), point.Y()]);
  const fact = {
    source: 'ap242',
    assurance: 'exact-brep',
    unit: 'mm',
    coordinateSystem: 'z-up',
    algorithmProfile: 'metrova-minimum-distance-v1',
    subjectHash: contentDigestOf(source.bytes),
    occurrences: paths,
    distance: closest.distance,
    points,
  };
  return { id, result: { status: 'complete', fact } };
}

/** The part of that name, unless several have it. */
export function namedPath(rows: readonly OccurrenceRow[], name: string): string | undefined {
  // Checks every row before looking for the name, so one malformed row throws even when another
  // would match. An empty name passes, an empty path doesn't.
  for (const { occurrencePath, instanceName } of rows) {
    const isName = instanceName === null || typeof instanceName === 'string';
    if (typeof occurrencePath !== 'string' || occurrencePath === '' || !isName) {
      throw new Error('Native AP242 occurrence metadata is malformed.');
    }
  }
  const named = rows.filter(({ instanceName }) => instanceName === name);
  return named.length === 1 ? named[0]!.occurrencePath : undefined;
}

interface Part extends OccurrenceRow {
  readonly productName: string | null;
  readonly shape: TopoDS_Shape;
}

/** Pictures of a STEP file name its parts so. What the assembly calls them may be another name, such as "J1". */
const asProduct = ({ occurrencePath, productName }: Part): OccurrenceRow => ({
  occurrencePath,
  instanceName: productName,
});

/** Every part where the assembly has it, also those that consist of others. The whole assembly is no part. */
function readParts(oc: SecondOcctBuild, bytes: Uint8Array): Part[] {
  // One fixed path is enough, since nothing in this function awaits and so no two reads can
  // overlap.
  const path = '/measured.step';
  const document = new oc.TDocStd_Document(new oc.TCollection_ExtendedString_1());
  const reader = new oc.STEPCAFControl_Reader_1();
  reader.SetNameMode(true);
  oc.FS.writeFile(path, bytes);
  try {
    const isRead = reader.ReadFile(path) === oc.IFSelect_ReturnStatus.IFSelect_RetDone;
    const handle = new oc.Handle_TDocStd_Document_2(document);
    if (!isRead || !reader.Transfer_1(handle, new oc.Message_ProgressRange_1())) {
      throw new Error('It holds no shapes.');
    }
  } finally {
    oc.FS.unlink(path);
  }
  const { XCAFDoc_ShapeTool, XCAFDoc_DocumentTool, TDF_LabelSequence_1, TDF_Label } = oc;
  const parts: Part[] = [];
  const free = new TDF_LabelSequence_1();
  // Free shapes are those that no other shape uses as a component: the roots from which the walk
  // starts.
  XCAFDoc_DocumentTool.ShapeTool(document.Main()).get().GetFreeShapes(free);
  // The location is where the parent stands in the whole model. It is undefined for a root only,
  // which is also how the walk recognises one.
  const visit = (label: TDF_Label, parent: string, location: TopLoc_Location | undefined) => {
    const occurrencePath = `${parent}/${label.Tag()}`;
    const own = XCAFDoc_ShapeTool.GetShape_2(label);
    const shape = location ? own.Moved(location, false) : own;
    const product = new TDF_Label();
    const isReference = XCAFDoc_ShapeTool.GetReferredShape(label, product);
    const components = new TDF_LabelSequence_1();
    // Components hang on the product, not on the label that refers to it. The false asks for
    // direct components only, because the walk must go level by level to add up paths and
    // locations.
    XCAFDoc_ShapeTool.GetComponents(isReference ? product : label, components, false);
    // A root with components is the whole assembly and is left out. A root without any is a single
    // part and stays.
    if (location || components.Length() === 0) {
      const instanceName = nameOf(oc, label);
      const productName = isReference ? nameOf(oc, product) : instanceName;
      parts.push({ occurrencePath, instanceName, productName, shape });
    }
    // OpenCascade sequences count from 1.
    for (let index = 1; index <= components.Length(); index += 1) {
      // The moved shape's location already includes those of all its ancestors, so a component
      // needs just this one.
      visit(components.Value(index), occurrencePath, shape.Location_1());
    }
  };
  for (let index = 1; index <= free.Length(); index += 1) visit(free.Value(index), '', undefined);
  return parts;
}

function nameOf(oc: SecondOcctBuild, label: TDF_Label): string | null {
  const attribute = new oc.Handle_TDF_Attribute_1();
  if (!label.FindAttribute_1(oc.TDataStd_Name.GetID(), attribute)) return null;
  const name = attribute.get() as unknown as { Get(): never };
  // With 0 as the replacement, characters beyond ASCII are kept as UTF-8. An "é" then arrives as
  // the two characters C3 and A9, which the decoder below joins again.
  const text = new oc.TCollection_AsciiString_13(name.Get(), 0 as never).ToCString();
  // It is UTF-8, of which the build gives each byte as a character.
  const bytes = Uint8Array.from(text as unknown as string, (char) => char.charCodeAt(0));
  return new TextDecoder().decode(bytes);
}

let starting: Promise<SecondOcctBuild> | undefined;

/** Another build of OpenCascade than the one that tests use, which can't read the names in STEP files. */
function startAssemblyBuild(): Promise<SecondOcctBuild> {
  // Keeps the promise, not the finished build, so calls that come while it still starts wait for
  // the same one.
  return (starting ??= startSecondOcctBuild());
}
