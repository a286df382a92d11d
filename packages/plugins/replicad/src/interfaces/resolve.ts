/*
 * Turns the faces, axes, groups and frames that a model declares of a shape into a flat list of
 * resolved interfaces. Each key is checked first, then its declaration is handled by kind: a face
 * is found by running the model's filters over the shape's list of faces, and a frame is checked
 * by arithmetic alone. All declarations of one shape share that list, and the face indices refer
 * to it. Faults in the writing are thrown as plain errors, while a MissingFaceError may be passed
 * to a listener instead, which lets the other names go on.
 */
import { isPlainRecord } from '@zorlen/core';
import type { ResolvedInterface } from '@zorlen/opencascade';
import type { Face, FaceFinder } from 'replicad';
import type { ReplicadContext } from '../context.ts';
import type { ReplicadShapeConfig } from '../handle.ts';
import { isDrawing } from '../shapes.ts';
import type { DatumDeclaration, FaceDeclaration, GroupDeclaration } from './annotations.ts';
import {
  createEntryFaceQueries,
  type EntryFaceQueries,
  type MeasuredSolids,
} from './face-queries.ts';

/** What the declarations of one shape are resolved with. */
interface Entry {
  readonly entryName: string;
  readonly queries: EntryFaceQueries;
  /**
   * Without a listener, a missing face is thrown like any other fault.
   */
  readonly onMissing: OnMissing | undefined;
}

/** Hears why a name stands for no face. */
export type OnMissing = (message: string) => void;

/**
 * Finds the faces and checks the frames that a model declares of a shape. The first fault is thrown, but for names whose faces
 * aren't there as they should be, if somebody hears of these: the others are right all the same.
 */
export function resolveEntryInterfaces(
  config: ReplicadShapeConfig,
  context: ReplicadContext,
  solids: MeasuredSolids,
  onMissing?: OnMissing,
): ReplicadShapeConfig {
  // "others" is the answer where nothing was resolved, so that the declarations don't stay on the
  // shape.
  const { interfaces, ...others } = config;
  if (!interfaces) return others;
  const { shape, name: entryName } = config;
  // OpenCascade never ends measuring the faces of a solid without a finite size.
  if (!isDrawing(shape) && !context.meshMemo.boxOf(shape)) return config;
  const queries = createEntryFaceQueries(shape, context, solids);
  const entry = { entryName, queries, onMissing };
  // A declaration may give one result, several or none, which flatMap joins in the order of the
  // keys.
  const resolvedInterfaces = Object.entries(interfaces).flatMap(([key, declaration]) => {
    checkAuthoringKey(key, entryName);
    return isPlainRecord(declaration) ? resolveDeclaration(key, declaration, entry) : [];
  });
  return resolvedInterfaces.length > 0 ? { ...config, resolvedInterfaces } : others;
}

/**
 * The index is matched only to explain the refusal better: "hole[1]" matches with an index, while
 * "hole[0]" and "a b" don't match at all.
 */
const interfaceName = /^[A-Za-z][\w-]*(?<index>\[[1-9]\d*\])?$/;

function checkAuthoringKey(key: string, entryName: string): void {
  const match = interfaceName.exec(key);
  if (match && !match.groups?.['index']) return;
  const reason = match
    ? 'authoring keys are index-free; indices come only from group() membership'
    : 'it does not match the Metrova interface-name grammar';
  throw new Error(`Metrova interface key '${key}' on entry '${entryName}' is invalid: ${reason}`);
}

function resolveDeclaration(
  name: string,
  declaration: object,
  entry: Entry,
): ResolvedInterface | ResolvedInterface[] {
  const known = declaration as FaceDeclaration | GroupDeclaration | DatumDeclaration;
  switch (known.kind) {
    case 'face':
    case 'axis':
      return resolveFace(name, known, entry);
    case 'group':
      if (!Array.isArray(known.members)) refuse(name, entry, 'group() takes a list of its members');
      // Members aren't looked into here, as resolveFace refuses whatever is no face or axis, under
      // its numbered name.
      return known.members.flatMap((member, index) =>
        resolveFace(`${name}[${index + 1}]`, member, entry),
      );
    case 'datum':
      validateDatumFrame(name, known, entry);
      return { kind: 'datum', name, origin: known.origin, xAxis: known.xAxis, zAxis: known.zAxis };
    default:
      return []; // left for tools that know more kinds
  }
}

function resolveFace(
  name: string,
  declaration: FaceDeclaration,
  entry: Entry,
): ResolvedInterface[] {
  try {
    return [resolveSingleFaceInterface(name, declaration, entry)];
  } catch (error) {
    // Errors that the model's own filters throw go on to the caller even if somebody listens.
    if (!(error instanceof MissingFaceError) || !entry.onMissing) throw error;
    entry.onMissing(error.message);
    return [];
  }
}

function resolveSingleFaceInterface(
  name: string,
  declaration: FaceDeclaration,
  entry: Entry,
): ResolvedInterface {
  // Group members come from the model unchecked and may be null, which the empty object turns into
  // a proper refusal.
  const { kind, select } = (declaration ?? {}) as Partial<FaceDeclaration>;
  if ((kind !== 'face' && kind !== 'axis') || typeof select !== 'function') {
    refuse(name, entry, 'this needs face() or axis() with a function that filters faces');
  }
  // A new finder for each declaration, so that the filters of one don't narrow the next.
  const finder: unknown = select(entry.queries.createFinder());
  if (!isFinder(finder)) refuse(name, entry, `the function in ${kind}() returns no finder`);
  const faces = entry.queries.listFaces();
  // The search doesn't stop at the first match, since a second one makes the name ambiguous.
  const found = faces.filter((face) => finder.shouldKeep(face));
  const [face] = found;
  if (!face || found.length > 1) {
    const candidates = face ? `; candidates: ${describeFaces(found)}` : '';
    const reason = `face finder matched ${found.length} faces, expected exactly 1${candidates}`;
    throw new MissingFaceError(refusal(name, entry, reason));
  }
  if (kind === 'axis' && face.geomType !== 'CYLINDRE' && face.geomType !== 'CONE') {
    const reason = `axis() requires a cylindrical or conical face, but the resolved face is ${describeFace(face)}`;
    throw new MissingFaceError(refusal(name, entry, reason));
  }
  // The index is found by identity, which works because "found" holds the very objects of the
  // list.
  return { kind, name, faceIndex: faces.indexOf(face) };
}

function isFinder(value: unknown): value is FaceFinder {
  return typeof (value as Partial<FaceFinder> | null | undefined)?.shouldKeep === 'function';
}

const MAX_DESCRIBED_FACES = 10;

function describeFaces(faces: readonly Face[]): string {
  const described = faces.slice(0, MAX_DESCRIBED_FACES).map(describeFace).join(', ');
  // Of 12 faces, ten are described, followed by "and 2 others".
  const others = faces.length - MAX_DESCRIBED_FACES;
  return others > 0 ? `${described} and ${others} others` : described;
}

/**
 * Number() drops the zeros that toFixed() leaves: 5.0004 becomes "5.000" and is shown as 5.
 */
function describeFace({ geomType, center }: Face): string {
  return `${geomType} at (${center
    .toTuple()
    .map((at) => Number(at.toFixed(3)) + 0)
    .join(', ')})`;
}

const AXIS_TOLERANCE = 1e-6;

function validateDatumFrame(
  name: string,
  { origin, xAxis, zAxis }: DatumDeclaration,
  entry: Entry,
): void {
  // This comes before the arithmetic, which would fail on a missing axis without naming the
  // interface.
  if (![origin, xAxis, zAxis].every(isTriple)) {
    refuse(name, entry, "a datum's origin, xAxis and zAxis are three numbers each");
  }
  const lengthX = Math.hypot(...xAxis);
  const lengthZ = Math.hypot(...zAxis);
  const dot = xAxis[0] * zAxis[0] + xAxis[1] * zAxis[1] + xAxis[2] * zAxis[2];
  // The same tolerance holds for both lengths and for the dot product, which is 0 for
  // perpendicular axes.
  if ([lengthX - 1, lengthZ - 1, dot].every((error) => Math.abs(error) <= AXIS_TOLERANCE)) return;
  const found = `|xAxis|=${lengthX}, |zAxis|=${lengthZ}, xAxis.dot(zAxis)=${dot}`;
  refuse(name, entry, `datum axes must be orthonormal unit vectors within 1e-6 (${found})`);
}

function isTriple(value: unknown): boolean {
  // Number.isFinite converts nothing, so '1' fails as NaN does.
  return Array.isArray(value) && value.length === 3 && value.every(Number.isFinite);
}

/** The declaration is written well, but the geometry has another form than it says. */
class MissingFaceError extends Error {}

/**
 * The return type "never" lets the compiler narrow types after a call, as with the finder above.
 */
function refuse(interfaceName: string, entry: Entry, reason: string): never {
  throw new Error(refusal(interfaceName, entry, reason));
}

function refusal(interfaceName: string, { entryName }: Entry, reason: string): string {
  return `Metrova interface '${interfaceName}' on entry '${entryName}': ${reason}`;
}
