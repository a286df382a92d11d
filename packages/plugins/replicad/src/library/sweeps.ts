import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { AnyShape, CompoundSketch, Edge, Face, LoftConfig, Sketch, Wire } from 'replicad';
import { isUsedUp } from '../shapes.ts';
import type { ReplicadLibrary } from './replicad-library.ts';
import { explore } from './subshapes.ts';

type TopoDS_Shape = AnyShape['wrapped'];
type Method<Receiver> = (this: Receiver, ...args: never[]) => unknown;

/**
 * Lets sweeps work on copies of their profiles, and wires consist of copies of their edges. OpenCascade notes on the
 * edges of a profile how they lie on each solid that is made of them, and moves the ends of joined edges onto each
 * other. A sketch that is kept from build to build would grow with each edit, and its solids with it.
 */
export function useProfileCopies(library: ReplicadLibrary): ReplicadLibrary {
  const { cast, CompoundSketch, Shape, Sketch, Wire } = library;

  const copyAll = <Profile extends Edge | Face | Wire>(profiles: readonly Profile[]): Profile[] =>
    copyTopology(
      library,
      profiles.map(({ wrapped }) => wrapped),
    ).map((copy) => cast(copy) as Profile);
  const copyOf = <Profile extends Face | Wire>(profile: Profile) => copyAll([profile])[0]!;

  function copySketch(sketch: Sketch): Sketch {
    const copy = sketch.clone();
    copy.wire.delete();
    copy.wire = copyOf(sketch.wire);
    return copy;
  }

  const { loftWith } = Sketch.prototype;
  Object.assign(Sketch.prototype, {
    loftWith(this: Sketch, others: Sketch | Sketch[], ...settings: [LoftConfig, boolean]) {
      const sketches = [this, others].flat();
      const [first, ...rest] = sketches.map(copySketch);
      const solid = loftWith.call(first!, rest, ...settings);
      for (const sketch of sketches) sketch.delete();
      return solid;
    },
  });
  for (const member of ['extrude', 'revolve'] as const) {
    const sweep = Sketch.prototype[member] as Method<Sketch>;
    const sweepGroup = CompoundSketch.prototype[member] as Method<CompoundSketch>;
    Object.assign(Sketch.prototype, {
      [member](this: Sketch, ...args: never[]) {
        const solid = sweep.apply(copySketch(this), args);
        this.delete();
        return solid;
      },
    });
    Object.assign(CompoundSketch.prototype, {
      [member](this: CompoundSketch, ...args: never[]) {
        return sweepGroup.apply(new CompoundSketch(this.sketches.map(copySketch)), args);
      },
    });
  }

  const { offset2D } = Wire.prototype;
  Object.assign(Wire.prototype, {
    // Where a wire isn't plane, its edges would get tolerances of millimetres, also in the solid that they belong to.
    offset2D(this: Wire, ...args: Parameters<typeof offset2D>) {
      const copy = copyOf(this);
      try {
        return offset2D.apply(copy, args);
      } finally {
        if (isUsedUp(copy)) this.delete(); // some failures leave the wire
      }
    },
  });

  const { assembleWire, basicFaceExtrusion, loft, revolution } = library;
  return {
    ...library,
    // Models leave gaps in the list, such as `isOpen || edge`, and the library skips them.
    assembleWire: (edges) => assembleWire(copyAll(edges.filter((edge) => edge instanceof Shape))),
    basicFaceExtrusion: (face, ...settings) => basicFaceExtrusion(copyOf(face), ...settings),
    loft: (wires, ...settings) => loft(wires.map(copyOf), ...settings),
    revolution: (face, ...settings) => revolution(copyOf(face), ...settings),
  };
}

/**
 * Faces, wires and edges with edges and vertices of their own, on the same curves and surfaces. What they have in
 * common, their copies have in common too.
 */
function copyTopology(library: ReplicadLibrary, shapes: readonly TopoDS_Shape[]): TopoDS_Shape[] {
  const oc = library.getOC() as OpenCascadeInstance;
  const { TopAbs_FACE, TopAbs_WIRE, TopAbs_EDGE } = oc.TopAbs_ShapeEnum;
  const partsOf = new Map([
    [TopAbs_FACE, 'wires'],
    [TopAbs_WIRE, 'edges'],
    [TopAbs_EDGE, 'vertices'],
  ] as const);
  using known = new oc.TopTools_IndexedMapOfShape();
  using builder = new oc.TopoDS_Builder();
  const copies: TopoDS_Shape[] = [];

  function copy(part: TopoDS_Shape): TopoDS_Shape {
    const own = (copies[known.Add(part)] ??= copyNew(part)); // parts have vertices in common
    return own.Oriented(part.Orientation());
  }

  function copyNew(part: TopoDS_Shape): TopoDS_Shape {
    const own = part.EmptyCopied();
    const kind = partsOf.get(part.ShapeType() as never);
    if (kind) for (const inner of explore(library, part, kind)) builder.Add(own, copy(inner));
    own.Closed(part.Closed());
    return own;
  }

  return shapes.map(copy);
}
