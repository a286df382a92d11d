import type { BrepId, KernelEdge, KernelFace, KernelVertex, Rgb, Tag } from '../records.ts';
import type { Kernel } from '../objects.ts';
import { identity } from '../placements.ts';
import { invalidInput } from '../runtime/failures.ts';
import { Body, type FaceAttributes } from './body.ts';
import { heal } from './heal.ts';
import { freeBody } from './lending.ts';
import { pieceCalls, type PieceCalls } from './pieces.ts';
import { enclose, sew, type SewingRecord, sewInSteps, type StitchResult } from './sew.ts';
import { toNurbs, transformed } from './transform.ts';

/** Making, moving, joining and marking bodies. */
export interface BodyCalls {
  delete_brep(brep: BrepId): void;
  copy_brep(brep: BrepId): BrepId;
  /**
   * The solid that a body has in common with its rigid copies, by a number that no other solid ever has, and where the
   * body stands: what is worked out for the solid holds for all of them.
   */
  brep_prototype(brep: BrepId): readonly [solid: number, placement: readonly number[]];
  /** A new body: the same one in the frame of its solid. */
  unplaced_brep(brep: BrepId): BrepId;
  /** A copy, and what stands in it for the given items. */
  copy_with_map(
    brep: BrepId,
    faces: readonly KernelFace[],
    edges: readonly KernelEdge[],
    vertices: readonly KernelVertex[],
  ): readonly [BrepId, readonly KernelFace[], readonly KernelEdge[], readonly KernelVertex[]];
  /** Moves the body in place, by an affine matrix given column by column. */
  transform_brep(brep: BrepId, columns: readonly number[]): void;
  /** A new body with planes, cylinders, cones, spheres and tori for free-form faces that are some, or null. */
  recognize_analytics(brep: BrepId, tolerance: number): BrepId | null;
  /** A new body whose faces are NURBS surfaces. */
  brep_to_nurbs(brep: BrepId): BrepId;
  /** Repairs the body in place. */
  heal_brep(brep: BrepId): void;
  stitch_into_shell(brep: BrepId, tolerance?: number): StitchResult;
  stitch_into_solid(brep: BrepId, tolerance?: number): StitchResult;
  /** Sews like the two calls above, and tells in full what it did. A sheet that closes becomes a solid. */
  stitch_faces(brep: BrepId, tolerance: number): SewingRecord;

  /** Gives each face and edge a tag; with `keep`, only those that carry none. */
  tag_topology(brep: BrepId, keep?: boolean): void;
  topology_tags(
    brep: BrepId,
  ): readonly [faces: readonly (readonly Tag[])[], edges: readonly (readonly Tag[])[]];
  set_topology_tags(
    brep: BrepId,
    faces: readonly (readonly Tag[])[],
    edges: readonly (readonly Tag[])[],
  ): void;
  face_attrs(
    brep: BrepId,
  ): readonly [colors: readonly (Rgb | null)[], names: readonly (string | null)[]];
  /** One colour for each face, or one for all. An empty one takes the face's colour off. */
  set_face_colors(
    brep: BrepId,
    faces: readonly KernelFace[],
    colors: readonly (readonly number[])[],
  ): void;
  /** One name for each face, or one for all. An empty one takes the face's name off. */
  set_face_names(brep: BrepId, faces: readonly KernelFace[], names: readonly string[]): void;
}

export function bodyCalls(kernel: Kernel): BodyCalls & PieceCalls {
  const { oc, bodies } = kernel;
  /** Puts a changed body in place of the one that has the id. */
  const change = (id: BrepId, to: (body: Body) => Body) => {
    const before = bodies.get(id);
    bodies.replace(id, to(before));
    freeBody(kernel, before);
  };
  const setAttributes = (
    id: BrepId,
    faces: readonly KernelFace[],
    attributesAt: (at: number) => Partial<FaceAttributes>,
  ) => {
    const body = bodies.get(id);
    const attributes = [...body.faceAttributes];
    for (const [at, { body: owner, index }] of faces.entries()) {
      if (owner !== id) throw invalidInput('a face belongs to another body');
      attributes[index] = { ...attributes[index]!, ...attributesAt(at) };
    }
    body.marks = { ...body.marks, attributes };
  };

  return {
    ...pieceCalls(kernel),
    delete_brep(id) {
      const body = bodies.delete(id);
      if (body) freeBody(kernel, body);
    },
    copy_brep: (id) => bodies.add(bodies.get(id).copy()),
    brep_prototype(id) {
      const { prototype, placement } = bodies.get(id);
      return [prototype.id, placement];
    },
    unplaced_brep(id) {
      const { prototype, marks } = bodies.get(id);
      return bodies.add(new Body(prototype.retain(), identity, marks));
    },
    copy_with_map(id, faces, edges, vertices) {
      const copy = bodies.add(bodies.get(id).copy());
      const items = bodies.get(copy).itemsOf(copy);
      return [
        copy,
        faces.map(({ index }) => items.faces[index]!),
        edges.map(({ index }) => items.edges[index]!),
        vertices.map(({ index }) => items.vertices[index]!),
      ];
    },
    transform_brep(id, columns) {
      const rows = [0, 1, 2, 3].flatMap((row) => [0, 4, 8, 12].map((from) => columns[from + row]!));
      change(id, (body) => transformed(oc, body, rows));
    },

    brep_to_nurbs: (id) => bodies.add(toNurbs(oc, bodies.get(id))),
    recognize_analytics: () => null, // maps keep planes and lines, and what is round stays so under similarities

    heal_brep: (id) => change(id, (body) => heal(oc, body)),
    stitch_into_shell(id, tolerance) {
      const { body, result } = sew(oc, bodies.get(id), tolerance);
      change(id, () => body);
      return result;
    },
    stitch_into_solid(id, tolerance) {
      const sewn = sew(oc, bodies.get(id), tolerance);
      try {
        change(id, () => enclose(oc, sewn.body));
      } finally {
        sewn.body.release();
      }
      return sewn.result;
    },

    stitch_faces(id, tolerance) {
      const { body, record } = sewInSteps(oc, bodies.get(id), tolerance);
      change(id, () => body);
      return record;
    },

    tag_topology(id, keep = false) {
      if (!keep) bodies.get(id).renewTags(); // else nothing: what carries no tag gets one when they are asked for
    },
    topology_tags(id) {
      const { faces, edges } = bodies.get(id).tags;
      return [faces, edges];
    },
    set_topology_tags(id, faces, edges) {
      const body = bodies.get(id);
      const items = body.itemsOf(id);
      if (faces.length !== items.faces.length || edges.length !== items.edges.length) {
        throw invalidInput('tags must be given for each face and each edge');
      }
      body.marks = { ...body.marks, tags: { faces, edges } };
    },
    face_attrs(id) {
      const attributes = bodies.get(id).faceAttributes;
      return [attributes.map(({ color }) => color), attributes.map(({ name }) => name)];
    },
    set_face_colors: (id, faces, colors) =>
      setAttributes(id, faces, (at) => ({ color: toRgb(colors[colors.length === 1 ? 0 : at]) })),
    set_face_names: (id, faces, names) =>
      setAttributes(id, faces, (at) => ({ name: names[names.length === 1 ? 0 : at] || null })),
  };
}

function toRgb(color: readonly number[] = []): Rgb | null {
  return color.length === 3 ? [color[0]!, color[1]!, color[2]!] : null;
}
