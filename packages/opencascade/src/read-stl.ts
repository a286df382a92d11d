import {
  bodiesOf,
  findHollows,
  findOpposites,
  isPlainStl,
  mendTriangles,
  plainStl,
  readStlCorners,
  separateCorners,
  surfaceOf,
  turnFacesAlike,
  weldCorners,
  writeStlCorners,
  type ExactSurface,
  type FillRim,
  type Surface,
} from '@zorlen/gltf';
import type { TopoDS_Shape, TopoDS_Shell } from 'replicad-opencascadejs';
import { withScratchFile } from './brep-bytes.ts';
import { putTogether } from './booleans/steps.ts';
import { exploreShapes } from './explore-shapes.ts';
import type { OpenCascadeInstance } from './instance.ts';
import { makeShells } from './surface-shells.ts';

const MOST_SEWN = 20_000; // sewing took 57 s for a lamp's foot of 59,000 triangles, and 3 s for a third of it

const NO_TRIANGLES = 'This is no STL file with triangles.';

interface BodyJoiner {
  /** Gives bodies that meet as one closed surface, if any do. */
  join(surface: Surface): ExactSurface | undefined;
  readonly fillRim: FillRim;
}

/**
 * The solids of an STL file, with triangles joined to flat faces. The caller owns them. Larger holes are closed only where
 * somebody is told of them.
 */
export function readStl(
  oc: OpenCascadeInstance,
  bytes: Uint8Array,
  joiner: BodyJoiner,
  tellOfHoles?: () => void,
): TopoDS_Shape {
  const file = plainStl(bytes);
  if (isZipped(file)) throw new Error(NO_TRIANGLES);
  const corners = readStlCorners(file);
  const mended = mendTriangles(corners, joiner.fillRim);
  const isMended = mended !== undefined && (!mended.isGuessed || tellOfHoles !== undefined);
  if (isMended && mended.isGuessed) tellOfHoles?.();
  const surface = isMended ? mended : weldCorners(corners);
  const joined = joiner.join(surface);
  if (!joined) {
    const isLarge = surface.triangles.length / 3 > MOST_SEWN;
    const alike = isLarge ? (turnFacesAlike(surface, { mayHaveGaps: true }) ?? surface) : undefined;
    return makeSolid(oc, alike, isMended ? writeSurface(surface) : file);
  }
  using scope = new DisposableStack();
  const solids = solidsOf(withoutNoise(joined)).map((one) =>
    scope.use(makeSolid(oc, findOpposites(one.triangles) && one, writeSurface(one))),
  );
  return putTogether(oc, solids).shape;
}

/** As 3MF files are. OpenCascade would take one for more triangles than there is memory. */
function isZipped([first, second, third, fourth]: Uint8Array): boolean {
  return first === 0x50 && second === 0x4b && third === 3 && fourth === 4;
}

/** Turned bodies lose a millionth of a millimetre when they are joined, and OpenCascade cuts wrongly so close to a corner. */
function withoutNoise({ positions, triangles }: ExactSurface): Surface {
  return { positions: Float32Array.from(positions, (at) => Math.round(at * 1e6) / 1e6), triangles };
}

function writeSurface(surface: Surface): Uint8Array {
  return writeStlCorners(separateCorners(surface));
}

/** Each outer surface with its hollows: OpenCascade would mix what lies loose in one with the solid around it. */
function solidsOf(surface: Surface): Surface[] {
  const bodies = bodiesOf(surface);
  const hollows = findHollows(bodies);
  const solids = Map.groupBy(bodies, (body) => hollows.get(body) ?? body);
  return Array.from(solids.values(), (own) => surfaceOf(surface, own));
}

/** Makes faces of the surface, if there is one. Otherwise, the triangles of the file are sewn together. */
function makeSolid(
  oc: OpenCascadeInstance,
  surface: Surface | undefined,
  file: Uint8Array,
): TopoDS_Shape {
  using scope = new DisposableStack();
  const made = surface && makeShells(oc, surface, scope);
  const shells = (made ?? [sewTriangles(oc, file, scope)]).flatMap((shell) =>
    joinFlatFaces(oc, shell, scope),
  );
  using maker = new oc.BRepBuilderAPI_MakeSolid();
  for (const shell of shells) maker.Add(shell);
  const solid = maker.Solid();
  if (shells.length === 1) {
    oc.BRepLib.OrientClosedSolid(solid);
    return solid;
  }
  using fixer = new oc.ShapeFix_Solid(scope.use(solid)); // tells hollows from solids of their own
  fixer.Perform();
  return fixer.Shape();
}

function sewTriangles(
  oc: OpenCascadeInstance,
  bytes: Uint8Array,
  scope: DisposableStack,
): TopoDS_Shape {
  using triangles = new oc.TopoDS_Shape();
  using reader = new oc.StlAPI_Reader();
  const isRead = withScratchFile(oc, (path) => {
    oc.FS.writeFile(path, isPlainStl(bytes) ? markBinary(bytes) : bytes);
    return reader.Read(triangles, path);
  });
  if (!isRead) throw new Error(NO_TRIANGLES);

  using sewing = new oc.BRepBuilderAPI_Sewing();
  sewing.Add(triangles);
  sewing.Perform();
  return scope.use(sewing.SewedShape());
}

function joinFlatFaces(
  oc: OpenCascadeInstance,
  triangles: TopoDS_Shape,
  scope: DisposableStack,
): TopoDS_Shell[] {
  using unifier = new oc.ShapeUpgrade_UnifySameDomain(triangles, true, true, false);
  unifier.Build();
  using surface = unifier.Shape();
  return Array.from(exploreShapes(oc, surface, 'TopAbs_SHELL'), (shell) =>
    scope.use(oc.TopoDS.Shell(shell)),
  );
}

/**
 * OpenCascade takes a file for a text if its first 134 bytes could be one. They can where triangles have no normals and even
 * sizes, such as 8 mm and 30 mm.
 */
function markBinary(bytes: Uint8Array): Uint8Array {
  const marked = bytes.slice();
  marked[0] = 0xff; // of the title, which nobody reads
  return marked;
}
