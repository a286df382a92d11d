import type { TopoDS_Shape } from '@zorlen/opencascade';
import type { BrepId, KernelFace } from '../records.ts';
import type { Kernel } from '../objects.ts';
import { invalidInput } from '../runtime/failures.ts';
import { createBody, type Body, type Marks } from './body.ts';
import { bodyOfPieces } from './descent.ts';
import { linkedGroups } from './linked-groups.ts';
import { compoundOf, shellOf, solidOf } from './native-shapes.ts';
import { regionsOf, type RegionKind } from './regions.ts';

/** Taking bodies apart into new ones, and putting several into one. */
export interface PieceCalls {
  /** A new body with copies of the faces. */
  copy_faces(faces: readonly KernelFace[]): BrepId;
  /** A new body with all their faces. Of none it is empty. */
  combine(breps: readonly BrepId[]): BrepId;
  /** The connected pieces as new bodies. */
  separate_bodies(brep: BrepId): readonly BrepId[];
  /** For each cavity the solid that fills it, then what floats in it, all as new bodies. */
  void_shells(brep: BrepId): readonly (readonly BrepId[])[];
  /** For each cell of material new solids of the shells that bound it, the outer one first. */
  region_shells(brep: BrepId): readonly (readonly BrepId[])[];
}

export function pieceCalls({ oc, bodies }: Kernel): PieceCalls {
  /** For each space of the kind, what each of its shells encloses. */
  const fillRegions = (id: BrepId, kind: RegionKind): BrepId[][] => {
    const body = bodies.get(id);
    const { regions, shells } = regionsOf(body.data);
    const fill = (shell: number) => {
      using stack = new DisposableStack();
      // A face between two cells is turned to one of them, and has to be turned for the other.
      const faces = shells[shell]!.sides.map(({ face, same }) => {
        const native = body.prototype.nativeFaces.FindKey(face + 1);
        if (body.data.faces[face]!.natural !== same) return native;
        return stack.adopt(native.Reversed(), (turned) => turned.delete());
      });
      using sheet = shellOf(oc, faces);
      return bodies.add(bodyOfPieces(body, solidOf(oc, [sheet])));
    };
    return regions.filter((region) => region.kind === kind).map(({ shells }) => shells.map(fill));
  };

  return {
    copy_faces(faces) {
      const [first] = faces;
      if (!first) return bodies.add(createBody(oc, compoundOf(oc, [])));
      if (faces.some(({ body }) => body !== first.body)) {
        throw invalidInput('the faces belong to several bodies; copy them body by body');
      }
      const body = bodies.get(first.body);
      const natives = nativeFaces(body, new Set(faces.map(({ index }) => index)));
      return bodies.add(bodyOfPieces(body, compoundOf(oc, natives)));
    },
    combine(ids) {
      const parts = ids.map(bodies.get);
      const shapes = parts.map(({ shape }) => shape);
      const body = createBody(oc, compoundOf(oc, shapes));
      // Items that two parts have in common are there once, and then nothing is known of any.
      const counts = parts.map(({ prototype }) => prototype.data.faces.length);
      const isDisjoint = sumOf(counts) === body.prototype.data.faces.length;
      if (isDisjoint) body.marks = joinedMarks(parts);
      return bodies.add(body);
    },
    separate_bodies(id) {
      const body = bodies.get(id);
      const sheets = regionsOf(body.data).shells.filter(({ closed }) => !closed);
      return [
        ...connectedSolids(body).map((solids) => compoundOf(oc, solids)),
        ...sheets.map(({ sides }) =>
          shellOf(oc, nativeFaces(body, new Set(sides.map(({ face }) => face)))),
        ),
      ].map((shape) => bodies.add(bodyOfPieces(body, shape)));
    },
    void_shells: (id) => fillRegions(id, 'void'),
    region_shells: (id) => fillRegions(id, 'cell'),
  };
}

const sumOf = (numbers: readonly number[]): number =>
  numbers.reduce((sum, number) => sum + number, 0);

function nativeFaces({ prototype }: Body, faces: ReadonlySet<number>): TopoDS_Shape[] {
  return [...faces].map((face) => prototype.nativeFaces.FindKey(face + 1));
}

/** The marks of bodies one after the other, as their items are numbered in a compound. */
function joinedMarks(parts: readonly Body[]): Marks {
  const hasAttributes = parts.some(({ marks }) => marks.attributes);
  return {
    tags: {
      faces: parts.flatMap(({ tags }) => tags.faces),
      edges: parts.flatMap(({ tags }) => tags.edges),
    },
    attributes: hasAttributes ? parts.flatMap((part) => part.faceAttributes) : null,
  };
}

/** The solids, those that share faces together. They belong to the prototype. */
function connectedSolids({ prototype, data }: Body): TopoDS_Shape[][] {
  const shellsOf = Map.groupBy(data.shells, ({ solid }) => solid);
  const solids = prototype.nativeSolids;
  return linkedGroups([...solids.keys()], (solid) =>
    (shellsOf.get(solid) ?? []).flatMap(({ faces }) => faces.map(({ face }) => face)),
  ).map((members) => members.map((solid) => solids[solid]!));
}
