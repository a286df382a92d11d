import type { TopoDS_Shape } from '@zorlen/opencascade';
import type { Tag } from '../records.ts';
import { Body, type FaceAttributes, type Marks } from './body.ts';
import { Prototype } from './prototype.ts';

/** What an item of a new body descends from: numbers of items of one old body. */
export interface Ancestors {
  readonly body: Body;
  readonly faces: (face: number) => readonly number[];
  readonly edges: (edge: number) => readonly number[];
}

/** The tags of bodies on the way to a new one, which gets its own in the end. */
export const noTags = Object.freeze({ faces: [], edges: [] });

/** The marks of a new body: each item has the tags of all that it descends from, and the first colour and name. */
export function descendedMarks({ data }: Prototype, ancestors: readonly Ancestors[]): Marks {
  if (ancestors.every(({ body: { marks } }) => marks.tags === noTags)) {
    return { tags: noTags, attributes: descendedAttributes(data.faces.length, ancestors) };
  }
  const known = ancestors.map(({ body, faces, edges }) => ({
    tags: body.tags,
    faces,
    edges,
  }));
  const collect = (list: (old: (typeof known)[number]) => readonly (readonly Tag[])[]): Tag[] => [
    ...new Set(known.flatMap((old) => list(old).flat())),
  ];
  const edgeCount = data.edges.filter(({ curve }) => curve).length;
  return {
    tags: {
      faces: data.faces.map((_, face) =>
        collect((old) => old.faces(face).map((from) => old.tags.faces[from]!)),
      ),
      edges: Array.from({ length: edgeCount }, (_, edge) =>
        collect((old) => old.edges(edge).map((from) => old.tags.edges[from] ?? [])),
      ),
    },
    attributes: descendedAttributes(data.faces.length, ancestors),
  };
}

function descendedAttributes(
  count: number,
  ancestors: readonly Ancestors[],
): readonly FaceAttributes[] | null {
  const known = ancestors.flatMap(({ body, faces }) => {
    const { attributes } = body.marks;
    return attributes ? [{ attributes, faces }] : [];
  });
  if (known.length === 0) return null;
  const found = Array.from({ length: count }, (_, face): FaceAttributes => {
    const old = known.flatMap(({ attributes, faces }) =>
      faces(face).map((from) => attributes[from]!),
    );
    return {
      color: old.find(({ color }) => color)?.color ?? null,
      name: old.find(({ name }) => name)?.name ?? null,
    };
  });
  return found.some(({ color, name }) => color || name) ? found : null;
}

/** A body of pieces of another one's shape, in the frame of its prototype. It takes the shape over. */
export function bodyOfPieces(from: Body, shape: TopoDS_Shape): Body {
  const { prototype: old, placement } = from;
  const prototype = new Prototype(old.oc, shape);
  const edgeAt = new Map(old.data.edges.map(({ nativeIndex }, edge) => [nativeIndex, edge]));
  const marks = descendedMarks(prototype, [
    {
      body: from,
      faces(face) {
        const index = old.nativeFaces.FindIndex(prototype.nativeFaces.FindKey(face + 1));
        return index > 0 ? [index - 1] : [];
      },
      edges(edge) {
        const { nativeIndex } = prototype.data.edges[edge]!;
        const index = old.nativeEdges.FindIndex(prototype.nativeEdges.FindKey(nativeIndex + 1));
        return index > 0 ? [edgeAt.get(index - 1)!] : [];
      },
    },
  ]);
  return new Body(prototype, placement, marks);
}

/** The marks of a body that consists of others, one after the other. */
export function marksInOrder(parts: readonly Body[]): Marks {
  return {
    tags: {
      faces: parts.flatMap(({ tags }) => tags.faces),
      edges: parts.flatMap(({ tags }) => tags.edges),
    },
    attributes: parts.flatMap(({ faceAttributes }) => faceAttributes),
  };
}
