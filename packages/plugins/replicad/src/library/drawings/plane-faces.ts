/*
 * Turns outlines into OpenCascade edges, wires and faces, and turns the results of its operations
 * back into outlines. Each edge gets a number when it is drawn, and under that number the class
 * keeps the curve it came from and how often outlines run along it. A caller draws, runs a builder
 * on the shapes, lets the same instance follow that builder once, and then reads faces or lists
 * their sides. Following carries sources over to the pieces of cut edges; a second time would
 * count their turns twice. Measuring an outline needs none of this and uses a short-lived
 * instance.
 */
import type {
  IndexedShapeMap,
  OpenCascadeInstance,
  TopoDS_Face,
  TopoDS_Shape,
} from '@zorlen/opencascade';
import type { Blueprint, Curve2D } from 'replicad';
import type { ReplicadLibrary } from '../replicad-library.ts';
import { explore } from '../subshapes.ts';
import { endBeforeCusps, turnsBack } from './cusps.ts';
import { beginAsDrawn, chainSides, type Loop, type Side, type Source } from './loops.ts';
import type { CellSide } from './filling.ts';
import { closeGaps } from './gaps.ts';
import { addHoles, factsOf, type Area } from './outlines.ts';

/** The length of an outline and the area within it, which is below zero where the pen went clockwise. */
export function measureOutline(library: ReplicadLibrary, outline: Blueprint) {
  const oc = library.getOC() as OpenCascadeInstance;
  using faces = new PlaneFaces(library);
  using face = faces.drawOutline(outline);
  using sums = new oc.GProp_GProps();
  oc.BRepGProp.SurfaceProperties(face, sums, false, false);
  using lengths = new oc.GProp_GProps();
  oc.BRepGProp.LinearProperties(face, lengths, false, false);
  // Without a density set, the mass of a surface is its area and that of its edges their length.
  // Both are read before the native objects are disposed of at the end of the scope.
  return { area: sums.Mass(), length: lengths.Mass() };
}

/** The curve as a pen draws it. */
function directed({ curve, isReversed }: Side): Curve2D {
  if (!isReversed) return curve;
  // Reversing changes a curve in place, and this one may belong to an outline that was put in, so
  // a copy is turned.
  const reversed = curve.clone();
  reversed.reverse();
  return reversed;
}

type Builder = InstanceType<OpenCascadeInstance['BRepAlgoAPI_Cut' | 'BRepAlgoAPI_Splitter']>;

/** Draws outlines as faces of the XY plane, and reads what OpenCascade has made of them. */
export class PlaneFaces implements Disposable {
  readonly #library: ReplicadLibrary;
  readonly #oc: OpenCascadeInstance;
  readonly #natives = new DisposableStack();
  readonly #axes;
  readonly #plane;
  readonly #edges;
  /**
   * OpenCascade's indexed maps count from 1 and answer 0 for an unknown shape, so place 0 stays
   * empty and looking up an unknown edge gives undefined.
   */
  readonly #sources: Source[] = []; // by the edge's number
  readonly #turns: number[] = []; // likewise, how often the outlines lead along it
  #drawingCount = 0;

  constructor(library: ReplicadLibrary) {
    const oc = library.getOC() as OpenCascadeInstance;
    this.#library = library;
    this.#oc = oc;
    this.#axes = this.#natives.use(new oc.gp_Ax2());
    this.#plane = this.#natives.use(new oc.gp_Pln());
    this.#edges = this.#natives.use(new oc.TopTools_IndexedMapOfShape());
  }

  /** Draws the areas of one drawing. */
  draw(areas: readonly Area[]) {
    const faces = new this.#oc.NCollection_List_TopoDS_Shape();
    for (const area of areas) {
      using face = this.#drawArea(area);
      faces.Append(face);
    }
    // Counted up only after all areas are drawn, so the edges of the first call carry 0 and those
    // of the second 1. The start of a new outline is chosen by this number.
    this.#drawingCount += 1;
    return faces;
  }

  #drawArea([outer, ...holes]: Area): TopoDS_Face {
    const oc = this.#oc;
    using wire = this.#drawWire(outer);
    // The last argument lets OpenCascade turn the wire if the face would otherwise be all that
    // lies outside it, so here the outline's direction doesn't matter.
    using maker = new oc.BRepBuilderAPI_MakeFace(this.#plane, wire, true);
    if (holes.length === 0) return maker.Face();
    for (const hole of holes) {
      using holeWire = this.#drawWire(hole);
      maker.Add(holeWire);
    }
    using face = maker.Face();
    using fixer = new oc.ShapeFix_Face(face);
    // Holes may have been drawn in either direction, but a face needs them to run against its rim.
    fixer.FixOrientation();
    return fixer.Face();
  }

  /** Draws one outline as it is directed: the area of a face that was drawn clockwise is below zero. */
  drawOutline(outline: Blueprint): TopoDS_Face {
    using wire = this.#drawWire(outline);
    // Here the wire must not be turned, since the sign of the measured area tells which way the
    // pen went.
    using maker = new this.#oc.BRepBuilderAPI_MakeFace(this.#plane, wire, false);
    return maker.Face();
  }

  #drawWire(outline: Blueprint) {
    const oc = this.#oc;
    using maker = new oc.BRepBuilderAPI_MakeWire();
    for (const curve of outline.curves) {
      using spatial = oc.GeomLib.To3d(this.#axes, curve.wrapped);
      using edgeMaker = new oc.BRepBuilderAPI_MakeEdge(spatial);
      using edge = edgeMaker.Edge();
      maker.Add(edge);
      using added = maker.Edge(); // has its corners in common with its neighbours
      // The map compares edges without their orientation, so an edge is found under the same
      // number when a face uses it backwards.
      const place = this.#edges.Add(added);
      const drawing = this.#drawingCount;
      this.#sources[place] = { outline, curve, isWhole: true, drawing, place };
    }
    return maker.Wire();
  }

  /** Draws edges by themselves: OpenCascade doesn't look whether those of one wire cross. */
  drawEdges(outlines: readonly Blueprint[]) {
    const edges = new this.#oc.NCollection_List_TopoDS_Shape();
    for (const outline of outlines) {
      using wire = this.#drawWire(outline);
      for (const edge of explore(this.#library, wire, 'edges')) edges.Append(edge);
    }
    return edges;
  }

  /** Draws a sheet on which the outlines lie. */
  drawSheet(outlines: readonly Blueprint[]) {
    const oc = this.#oc;
    const boxes = outlines.map((outline) => factsOf(outline).box);
    // The margin of 1 mm keeps the outlines off the sheet's own border: outlines from 0 to 10 get
    // a sheet from -1 to 11. At least one outline is needed, or the bounds would be infinite.
    const [x, y] = [0, 1].map((axis): [number, number] => [
      Math.min(...boxes.map((box) => box[axis]![0])) - 1,
      Math.max(...boxes.map((box) => box[axis]![1])) + 1,
    ]) as [[number, number], [number, number]];
    const sheets = new oc.NCollection_List_TopoDS_Shape();
    using maker = new oc.BRepBuilderAPI_MakeFace(this.#plane, ...x, ...y);
    using sheet = maker.Face();
    sheets.Append(sheet);
    return sheets;
  }

  /** Learns what has become of the edges. */
  follow(builder: Builder): void {
    // The list is copied first because the loop adds pieces to it, which must not be followed
    // themselves. The filter drops the empty places.
    for (const source of [...this.#sources.values()].filter(Boolean)) {
      using parts = builder.Modified(this.#edges.FindKey(source.place));
      // An empty list means that the builder kept the edge as it was, so it counts once in its own
      // direction.
      if (parts.Size() === 0) this.#addTurn(source.place, 1);
      for (; parts.Size() > 0; parts.RemoveFirst()) {
        using part = parts.First();
        const place = this.#edges.Add(part);
        // Where several outlines share a piece, the first one stays its source. The piece keeps
        // the place of the edge it was cut from, so it can still be sorted by the order of
        // drawing.
        this.#sources[place] ??= { ...source, isWhole: false };
        // Shared pieces add up: two outlines that run the same way give 2, and two that run
        // against each other give 0.
        this.#addTurn(
          place,
          part.Orientation() === this.#oc.TopAbs_Orientation.TopAbs_REVERSED ? -1 : 1,
        );
      }
    }
  }

  #addTurn(place: number, turn: number): void {
    this.#turns[place] = (this.#turns[place] ?? 0) + turn;
  }

  /** Tells how the outlines lead around a part of the sheet. */
  listSides(face: TopoDS_Shape): CellSide[] {
    return explore(this.#library, face, 'edges')
      .map((edge): CellSide => {
        const place = this.#edges.FindIndex(edge);
        const isReversed = edge.Orientation() === this.#oc.TopAbs_Orientation.TopAbs_REVERSED;
        const turns = this.#turns[place];
        // Turns are told as seen along the side: a piece with 1 turn gives -1 to a face that uses
        // it backwards. Edges that no outline drew, such as the sheet's border, stay undefined
        // instead of becoming NaN.
        return { edge: place, isReversed, turns: turns && (isReversed ? -turns : turns) };
      })
      .toArray();
  }

  /** Gives the areas of a face. Unchanged outlines are the same objects as before. */
  read(shape: TopoDS_Shape): readonly Area[] {
    const oc = this.#oc;
    using face = oc.TopoDS.Face(shape);
    using outer = oc.BRepTools.OuterWire(face);
    using corners = new oc.TopTools_IndexedMapOfShape();
    const wires: Side[][] = [];
    for (const wire of explore(this.#library, face, 'wires')) {
      const sides = explore(this.#library, wire, 'edges')
        .filter((edge) => edge.Orientation() !== oc.TopAbs_Orientation.TopAbs_INTERNAL)
        .map((edge) => this.#readSide(edge, face, corners))
        .toArray();
      // A wire without sides would make no loop, and the comparison of loops with wires below
      // would no longer tell whether wires were joined or split.
      if (sides.length === 0) continue;
      // The rim goes first, since chaining starts with the first side of the first wire, and every
      // loop after the first one is taken for a hole.
      if (wire.IsSame(outer)) wires.unshift(sides);
      else wires.push(sides);
    }
    const loops = chainSides(wires, (side, next) => turnsBack(directed(side), directed(next)));
    const [rim, ...others] = loops.map((loop, index) => this.#toOutline(loop, index > 0));
    if (loops.length === wires.length) return [[rim!, ...others]];
    // Holes that touch each other all around have an area of its own among them.
    const islands = others.filter((outline) => measureOutline(this.#library, outline).area > 0);
    const holes = others.filter((outline) => !islands.includes(outline));
    return addHoles([[rim!], ...islands.map((island): Area => [island])], holes);
  }

  #readSide(edge: TopoDS_Shape, face: TopoDS_Face, corners: IndexedShapeMap): Side {
    const source = this.#sources[this.#edges.FindIndex(edge)];
    const isReversed = edge.Orientation() === this.#oc.TopAbs_Orientation.TopAbs_REVERSED;
    // Corners are numbered by a map that all wires of the face share, so sides that meet get equal
    // numbers even across wires. Chaining relies on that to find where wires touch.
    let [from, to] = [0, 0];
    for (const corner of explore(this.#library, edge, 'vertices')) {
      const isStart = corner.Orientation() === this.#oc.TopAbs_Orientation.TopAbs_FORWARD;
      if (isStart) from = corners.Add(corner);
      else to = corners.Add(corner);
    }
    // An uncut edge gives back the very curve that was drawn; a piece has to be read from the
    // face.
    const curve = source?.isWhole ? source.curve : this.#readCurve(edge, face);
    return { from, to, source, isReversed, curve };
  }

  #readCurve(shape: TopoDS_Shape, face: TopoDS_Face): Curve2D {
    const oc = this.#oc;
    using edge = oc.TopoDS.Edge(shape);
    using adaptor = new oc.BRepAdaptor_Curve2d(edge, face);
    using whole = adaptor.Curve();
    // The adaptor hands out the whole curve beneath the edge, so it is trimmed to the part that
    // the edge covers.
    const [start, end] = [adaptor.FirstParameter(), adaptor.LastParameter()];
    return new this.#library.Curve2D(new oc.Geom2d_TrimmedCurve(whole, start, end, true, true));
  }

  #toOutline({ sides, touchesItself }: Loop, isHole: boolean): Blueprint {
    const outline = sides[0]!.source?.outline;
    const isUnchanged = sides.every(({ source }) => source?.isWhole && source.outline === outline);
    // The count matters as well: three whole sides of an outline with four curves are not that
    // outline. Returning the same object also keeps the facts remembered for it.
    if (outline && isUnchanged && sides.length === outline.curves.length) return outline;
    // A loop that touches itself already begins at its point of contact, and must not be given
    // another start.
    const drawn = touchesItself ? sides : beginAsDrawn(sides, isHole);
    const curves = closeGaps(this.#library, drawn.map(directed));
    return new this.#library.Blueprint([
      ...(touchesItself ? endBeforeCusps(this.#library, curves) : curves),
    ]);
  }

  [Symbol.dispose](): void {
    this.#natives.dispose();
  }
}
