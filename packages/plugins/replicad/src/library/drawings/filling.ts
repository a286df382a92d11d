import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Blueprint } from 'replicad';
import type { ReplicadLibrary } from '../replicad-library.ts';
import { explore } from '../subshapes.ts';
import { addHoles, areApart, areBoxesApart, boxOf, isWithin, type Area } from './outlines.ts';
import { PlaneFaces, measureOutline } from './plane-faces.ts';

/** Whether a place is filled that the outlines go around so often, counted against the clock. */
type FillRule = (winding: number) => boolean;

/**
 * Gives what outlines fill together, as those of letters do: each place that they go around, unless as often in one
 * direction as in the other.
 */
export function fillOutlines(
  library: ReplicadLibrary,
  outlines: readonly Blueprint[],
  isFilled: FillRule = (winding) => winding !== 0,
): readonly Area[] {
  return groupNearby(outlines).flatMap((group) =>
    haveContacts(library, group)
      ? fillCells(library, group, isFilled)
      : nestOutlines(library, group),
  );
}

function groupNearby(outlines: readonly Blueprint[]): Blueprint[][] {
  return outlines.reduce<Blueprint[][]>((groups, outline) => {
    const isNear = (group: readonly Blueprint[]) => group.some((one) => !areApart(one, outline));
    const near = groups.filter(isNear);
    return [...groups.filter((group) => !near.includes(group)), [...near.flat(), outline]];
  }, []);
}

/** Whether curves cross or touch others than those that they join on to. */
export function haveContacts(library: ReplicadLibrary, outlines: readonly Blueprint[]): boolean {
  const oc = library.getOC() as OpenCascadeInstance;
  using finder = new oc.Geom2dAPI_InterCurveCurve();
  const curves = outlines.flatMap((outline) =>
    outline.curves.map((curve, index) => ({ curve, box: boxOf(curve), outline, index })),
  );
  return curves.some((one, place) =>
    curves.slice(place + 1).some((other) => {
      const distance = other.index - one.index;
      const areJoined = distance === 1 || distance === one.outline.curves.length - 1;
      if (one.outline === other.outline && areJoined) return false;
      if (areBoxesApart(one.box, other.box)) return false;
      finder.Init(one.curve.wrapped, other.curve.wrapped, 1e-9);
      return finder.NbPoints() + finder.NbSegments() > 0;
    }),
  );
}

/** Tells outlines from holes where none of them touch. */
function nestOutlines(library: ReplicadLibrary, outlines: readonly Blueprint[]): readonly Area[] {
  if (outlines.length === 1) return [[outlines[0]!]];
  const turns = new Map(
    outlines.map((outline) => [outline, Math.sign(measureOutline(library, outline).area)]),
  );
  const { outer = [], hole = [] } = Object.groupBy(outlines, (outline) => {
    const turnsAround = outlines
      .filter((other) => isWithin(outline, other))
      .reduce((sum, other) => sum + turns.get(other)!, 0);
    if (turnsAround === 0) return 'outer';
    return turns.get(outline) === -turnsAround ? 'hole' : 'covered';
  });
  return addHoles(
    outer.map((outline) => [outline]),
    hole,
  );
}

/** Lets all outlines together divide a sheet, and joins the cells that they go around. */
function fillCells(
  library: ReplicadLibrary,
  outlines: readonly Blueprint[],
  isFilled: FillRule,
): readonly Area[] {
  const oc = library.getOC() as OpenCascadeInstance;
  using faces = new PlaneFaces(library);
  using sheet = faces.drawSheet(outlines);
  using edges = faces.drawEdges(outlines);
  using splitter = new oc.BRepAlgoAPI_Splitter();
  splitter.SetArguments(sheet);
  splitter.SetTools(edges);
  splitter.Build();
  faces.follow(splitter);
  using result = splitter.Shape();
  using filled = new oc.TopoDS_Compound();
  using builder = new oc.TopoDS_Builder();
  builder.MakeCompound(filled);
  const cells = explore(library, result, 'faces').map((cell) => faces.listSides(cell));
  const windings = countWindings(cells.toArray());
  for (const [index, cell] of explore(library, result, 'faces').map(
    (cell, index) => [index, cell] as const,
  )) {
    if (isFilled(windings[index]!)) builder.Add(filled, cell);
  }
  using joiner = new oc.ShapeUpgrade_UnifySameDomain(filled, false, true, false);
  joiner.Build();
  using joined = joiner.Shape();
  return explore(library, joined, 'faces')
    .flatMap((face) => faces.read(face))
    .toArray();
}

/** A side of a cell, which lies on its left. */
export interface CellSide {
  readonly edge: number;
  readonly isReversed: boolean;
  /** How often the outlines lead along it, less how often they come the other way. Nothing at the end of the sheet. */
  readonly turns: number | undefined;
}

/** Begins at the end of the sheet, around which nothing goes, and counts what is crossed on the way to each cell. */
function countWindings(cells: readonly (readonly CellSide[])[]): readonly number[] {
  const sides = cells.flatMap((cell, index) => cell.map((side) => ({ ...side, index })));
  const across = Map.groupBy(sides, ({ edge }) => edge);
  const windings = new Map([
    [cells.findIndex((cell) => cell.some(({ turns }) => turns === undefined)), 0],
  ]);
  for (const [index, winding] of windings) {
    for (const { edge, isReversed, turns = 0 } of cells[index]!) {
      const other = across.get(edge)!.find((side) => side.isReversed !== isReversed);
      if (other && !windings.has(other.index)) windings.set(other.index, winding - turns);
    }
  }
  return cells.map((_, index) => windings.get(index) ?? 0);
}
