// Writes what one IGES file was read to as STEP, and ends.
import { parentPort, workerData } from 'node:worker_threads';
import { formatShapeName, uniqueShapeName, type UsedNames } from '@zorlen/gltf';
import {
  exploreShapes,
  makeCompound,
  nameRoundSurfaces,
  writeStep,
  type StepSolid,
  type TopoDS_Shape,
} from '@zorlen/opencascade';
import type { ReadShapes } from './format-reader.ts';
import type { Color } from './load-occt-backend.ts';
import { startOpenCascade } from './start-opencascade.ts';
import { listParts } from './step-parts.ts';

export interface StepExportData {
  readonly shapes: ReadShapes;
  readonly compiled: WebAssembly.Module;
}

const { shapes, compiled } = workerData as StepExportData;
const { looks } = shapes;
const oc = await startOpenCascade(compiled);
const text = new TextDecoder().decode(shapes.brep);
/**
 * `write` reads `looks`, `oc` and `lines`, so these must be set before its first call.
 */
const lines = joinLines(shapes.lines ? new TextDecoder().decode(shapes.lines) : text);
const named = write(nameRoundSurfaces(text));
// Named surfaces are tried first. If solids are missing then, the plain text is written instead,
// with a fresh map of used names, so no name gets a number from the first try.
parentPort!.postMessage(isWhole(named) ? named : write(text), []);

function write(brep: string): Uint8Array {
  const usedNames: UsedNames = new Map();
  const parts = listParts(oc, oc.BRepToolsWrapper.Read(brep)).map((shape, index): StepSolid => {
    // `looks` is matched by position, so it has to follow the order of `listParts`.
    const { name = formatShapeName(index), faces = [] } = looks[index] ?? {};
    const color = mostCommon(faces);
    return {
      name: uniqueShapeName(name, usedNames),
      shape,
      ...(color && { material: { pbrMetallicRoughness: { baseColorFactor: [...color, 1] } } }),
    };
  });
  const others = lines ? [{ name: uniqueShapeName('Lines', usedNames), shape: lines }] : [];
  return writeStep([...parts, ...others], { openCascade: oc });
}

function mostCommon(colors: readonly (Color | undefined)[]): Color | undefined {
  // `String` makes equal colours one key, such as '1,0,0', though their arrays differ. Five red
  // faces and a green one give red, and a tie goes to the colour met first. If faces without a
  // colour are the largest group, the part gets no material.
  const groups = Map.groupBy(colors, String).values();
  const largest = groups.reduce((one, other) => (other.length > one.length ? other : one), []);
  return largest[0];
}

/** The writer drops some hollow balls whose surfaces are named, and doesn't tell. */
function isWhole(step: Uint8Array): boolean {
  const written = new TextDecoder()
    .decode(step)
    .match(/= (?:MANIFOLD_SOLID_BREP|BREP_WITH_VOIDS)\(/g);
  // Without any solids both sides are undefined, which counts as whole.
  return written?.length === text.match(/^So$/gm)?.length;
}

/** What belongs to no face is seen in no picture, but in other programs. */
function joinLines(brep: string): TopoDS_Shape | undefined {
  const whole = oc.BRepToolsWrapper.Read(brep);
  // Each kind is taken only outside its owner, so the edges of a loose wire come with it and not
  // once more by themselves.
  const kinds = [
    ['TopAbs_WIRE', 'TopAbs_FACE'],
    ['TopAbs_EDGE', 'TopAbs_WIRE'],
    ['TopAbs_VERTEX', 'TopAbs_EDGE'],
  ] as const;
  const parts = kinds.values().flatMap(([kind, owner]) => exploreShapes(oc, whole, kind, owner));
  const joined = makeCompound(oc, parts);
  return joined.NbChildren() > 0 ? joined : undefined;
}
