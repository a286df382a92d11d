import { listDistinctFaces, type TopLoc_Location, type TopoDS_Face } from '@zorlen/opencascade';
import type { AnyShape, Drawing, Face, FaceFinder, Point, SurfaceType, Vector } from 'replicad';
import type { ReplicadContext } from '../context.ts';
import type { ShapeIdentity } from '../handle.ts';
import type { ReplicadLibrary } from '../library/replicad-library.ts';
import { isDrawing } from '../shapes.ts';
import { drawingFaces } from './drawing-faces.ts';

/** What the interfaces of one shape are looked for with. */
export interface EntryFaceQueries {
  createFinder(): FaceFinder;
  /** The shape's distinct faces in the order in which OpenCascade explores them. */
  listFaces(): readonly Face[];
}

/** Solids whose faces were looked at in one build. Copies that are only shifted share what was measured. */
export type MeasuredSolids = Map<string, MeasuredSolid>;

interface MeasuredSolid {
  /** Where the copy is that was looked at first. */
  readonly place: Triple;
  readonly faces: readonly FaceMeasures[];
}

interface FaceMeasures {
  /** The face in the solid's own frame. */
  readonly unplaced: TopoDS_Face;
  type?: SurfaceType;
  normal?: Triple;
  /** The centre of the face on the first copy. */
  center?: Triple;
}

type Triple = [x: number, y: number, z: number];

/** Lets many finders look at the faces of one shape. The caller's epoch frees what is made for them. */
export function createEntryFaceQueries(
  entry: AnyShape | Drawing,
  { meshMemo, openCascade, replicadLibrary }: ReplicadContext,
  solids: MeasuredSolids,
): EntryFaceQueries {
  const { LazyNormalFaceFinder, MeasuredFace } = classes.getOrInsertComputed(
    replicadLibrary,
    extendLibrary,
  );

  function listFaces(): readonly Face[] {
    const { wrapped } = isDrawing(entry) ? drawingFaces(entry) : entry;
    const location = wrapped.Location();
    const at = location.Transformation().TranslationPart();
    const place: Triple = [at.X(), at.Y(), at.Z()];
    const findFaces = (): MeasuredSolid => {
      const unplaced = wrapped.Located(new openCascade.TopLoc_Location());
      const faces = listDistinctFaces(openCascade, unplaced);
      return { place, faces: faces.map((unplaced) => ({ unplaced })) };
    };
    const solid = isDrawing(entry) // its faces are new each time
      ? findFaces()
      : solids.getOrInsertComputed(keyOf(meshMemo.readOccurrence(entry)), findFaces);
    const shift = place.map((coordinate, axis) => coordinate - solid.place[axis]!) as Triple;
    return solid.faces.map((face) => new MeasuredFace(face, location, shift));
  }

  let faces: readonly Face[] | undefined;
  return {
    createFinder: () => new LazyNormalFaceFinder(),
    listFaces: () => (faces ??= listFaces()),
  };
}

/** A text that is equal for copies that are only shifted. */
function keyOf({ partnerKey, orientation, locationMatrix }: ShapeIdentity): string {
  const turn = locationMatrix.filter((_, index) => index % 4 !== 3);
  return [partnerKey, orientation, ...turn].join();
}

const classes = new WeakMap<ReplicadLibrary, ReturnType<typeof extendLibrary>>();

function extendLibrary({ FaceFinder, Face, Vector }: ReplicadLibrary) {
  /** Asks for a face's normal only when one of its filters does. */
  class LazyNormalFaceFinder extends FaceFinder {
    override shouldKeep(element: Face): boolean {
      let normal: Vector | undefined;
      const candidate = {
        element,
        get normal() {
          return (normal ??= element.normalAt());
        },
      };
      try {
        return this.filters.every((filter) => filter(candidate));
      } finally {
        normal?.delete();
      }
    }
  }

  /**
   * A face that is measured, and put in its place, only when a filter asks for that: a model may have a thousand copies
   * of a solid with a hundred faces. Whoever gets a vector may change or delete it.
   */
  class MeasuredFace extends Face {
    readonly #measures: FaceMeasures;
    readonly #location: TopLoc_Location;
    readonly #shift: Triple;
    #placed: TopoDS_Face | undefined;

    constructor(measures: FaceMeasures, location: TopLoc_Location, shift: Triple) {
      super(undefined as never); // see `wrapped`
      this.#measures = measures;
      this.#location = location;
      this.#shift = shift;
    }

    override get wrapped(): TopoDS_Face {
      return (this.#placed ??= this.oc.TopoDS.Face(this.#measures.unplaced.Moved(this.#location)));
    }

    override get geomType(): SurfaceType {
      return (this.#measures.type ??= super.geomType);
    }

    override get center(): Vector {
      const [dx, dy, dz] = this.#shift;
      const [x, y, z] = (this.#measures.center ??= this.#measureCenter());
      return new Vector([x + dx, y + dy, z + dz]);
    }

    #measureCenter(): Triple {
      const [dx, dy, dz] = this.#shift;
      const { x, y, z } = super.center;
      return [x - dx, y - dy, z - dz];
    }

    override normalAt(place?: Point): Vector {
      if (place) return super.normalAt(place);
      return new Vector((this.#measures.normal ??= super.normalAt().toTuple()));
    }

    /** Filters use faces up, as with "outerWire", but the next one needs them again. */
    override delete(): void {}
  }
  MeasuredFace.prototype.constructor = Face; // the library makes clones and moved copies with it

  return { LazyNormalFaceFinder, MeasuredFace };
}
