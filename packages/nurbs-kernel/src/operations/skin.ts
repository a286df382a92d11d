import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from '../bodies/body.ts';
import { patchOf } from '../bodies/patch.ts';
import { faceOf } from '../bodies/items.ts';
import type { BrepId, CurveId, KernelFace } from '../records.ts';
import type { Curve } from '../curves/data.ts';
import type { Kernel } from '../objects.ts';
import { noResult, notSupported } from '../runtime/failures.ts';
import type { Vector } from '../vectors.ts';
import { gordonSurface } from './gordon.ts';
import { longestAxisFirst } from './planar-faces.ts';
import { type Band, bodyOfBands, linkColumns, surfaceOf } from './skin-body.ts';
import { type EndCondition, meetEnds } from './skin-ends.ts';
import { runsThroughItself, turningBack } from './skin-folds.ts';
import { matchSections } from './skin-sections.ts';
import { bandsThrough, columnOf, measuringColumn, placesOf } from './skin-surfaces.ts';

/** Faces through rows of sections. */
export interface SkinPlan {
  /**
   * Each section is a row of curves: the curves at one place in all sections make one face. Curves that run end to end
   * have faces that share an edge; several outlines follow one another.
   */
  readonly sections: readonly (readonly Curve[])[];
  /**
   * The highest degree that the surfaces get across the sections. With 1 there are faces of their own between two
   * sections.
   */
  readonly degree: number;
  /**
   * The surfaces' parameter at each section, rising; of a closed skin also the one at its end. By default it rises as
   * the sections lie apart.
   */
  readonly at?: readonly number[];
  /** Whether the skin runs on from the last section to the first. */
  readonly closed?: boolean;
  /** Whether a solid comes out: the ends get flat faces, unless the skin is closed. */
  readonly cap?: boolean;
  /** How the skin leaves the first section and reaches the last one. */
  readonly start?: EndCondition | null;
  readonly end?: EndCondition | null;
}

export interface Skin {
  readonly body: Body;
  /** By how many radians the skin misses what was asked for at its ends. */
  readonly startMiss: number;
  readonly endMiss: number;
}

/** The body of a skin. Operations that lay sections along something of their own make them and call this. */
function skinBody(oc: OpenCascadeInstance, plan: SkinPlan): Skin {
  const { degree, closed = false, cap = false, start = null, end = null } = plan;
  const sections = plan.sections.map((section) => section.map(longestAxisFirst));
  const linked = linkColumns(
    sections[0]!.map((_, at) => columnOf(sections.map((section) => section[at]!))),
  );
  const { columns, speeds, misses } = meetEnds(linked, [start, end]);
  const measured = columns.map((column, at) =>
    measuringColumn(
      column,
      sections.map((section) => section[at]!),
    ),
  );
  const places = plan.at ?? placesOf(measured, closed);
  const bands = bandsThrough(columns, places, degree, closed, ...speeds);
  const levels = sections.map((curves, section) => ({
    curves,
    forms: columns.map((column) => column[section]!),
  }));
  // Smooth faces run past the sections between the ends.
  const bounds = bands.length > 1 ? levels : closed ? [levels[0]!] : [levels[0]!, levels.at(-1)!];
  const body = bodyOfBands(oc, bounds, bands, linked.nodes, cap);
  if (cap) {
    const wallsOf = (own: readonly Band[]) =>
      own.map((band) => levels[0]!.forms.map((form, at) => surfaceOf(band, form, at)));
    const turn = turningBack(wallsOf(bands));
    if (turn !== null && runsThroughItself(body)) {
      body.release();
      const straight = bandsThrough(columns, places, 1, closed);
      const isInOrder = degree > 1 && turningBack(wallsOf(straight)) === null;
      throw isInOrder ? dipsPast(nearestTo(turn, places) % levels.length) : disordered();
    }
  }
  return { body, startMiss: misses[0]!, endMiss: misses[1]! };
}

const nearestTo = (place: number, among: readonly number[]): number =>
  among.reduce((best, at, i) => {
    return Math.abs(at - place) < Math.abs(among[best]! - place) ? i : best;
  }, 0);

const dipsPast = (section: number) =>
  notSupported(
    `the smooth skin swings out past section ${section + 1} and runs through itself`,
    'add a section close to that one, or use ruled: true',
  );

const disordered = () =>
  noResult('the skin runs through itself: sections cross, or follow in another order');

/**
 * Faces through rows of sections. Each section is a row of curves, and each face runs through the curves that stand at
 * the same place in their sections, so all sections have as many curves. Faces that belong to neighbouring curves share
 * their edges. With `cap` both ends get flat faces, and the result is a solid.
 */
export interface SkinCalls {
  /** A new body. `counts` tells how many curves each section has; the curves stay the caller's. */
  create_skin_primitive(
    counts: readonly number[],
    curves: readonly CurveId[],
    degree: number,
    cap: boolean,
  ): BrepId;
  /**
   * A new body as by `create_skin_primitive`, with conditions at its ends: a direction, or a face that the skin
   * continues smoothly (then the direction is empty). Also tells by how many radians it misses them. With `closed` it
   * runs on from the last section to the first.
   */
  skin(
    curves: readonly CurveId[],
    counts: readonly number[],
    degree: number,
    start: readonly number[],
    end: readonly number[],
    closed: boolean,
    cap: boolean,
    startFace: KernelFace | null,
    endFace: KernelFace | null,
  ): readonly [brep: BrepId, startMiss: number, endMiss: number];
  /**
   * A new sheet through two families of curves, which aren't rational and have parameters from 0 to 1. `sectionsAt` tells
   * where the sections lie along every rail, `railsAt` where the rails lie along every section.
   */
  gordon(
    sections: readonly CurveId[],
    sectionsAt: readonly number[],
    rails: readonly CurveId[],
    railsAt: readonly number[],
  ): BrepId;
}

export function skinCalls(kernel: Kernel): SkinCalls {
  const { oc, bodies, curves } = kernel;
  const sectionsOf = (ids: readonly number[], counts: readonly number[]) => {
    let first = 0;
    return counts.map((count) => ids.slice(first, (first += count)).map(curves.get));
  };
  return {
    create_skin_primitive(counts, ids, degree, cap) {
      const sections = matchSections(sectionsOf(ids, counts));
      return bodies.add(skinBody(oc, { sections, degree, cap }).body);
    },
    skin(ids, counts, degree, start, end, closed, cap, startFace, endFace) {
      const conditionOf = (direction: readonly number[], face: KernelFace | null) => {
        if (face) return { face: faceOf(kernel, face) };
        return direction.length > 0 ? { direction: direction as Vector } : null;
      };
      const { body, startMiss, endMiss } = skinBody(oc, {
        sections: matchSections(sectionsOf(ids, counts)),
        degree,
        closed,
        cap,
        start: conditionOf(start, startFace),
        end: conditionOf(end, endFace),
      });
      return [bodies.add(body), startMiss, endMiss];
    },
    gordon(sections, sectionsAt, rails, railsAt) {
      const [across, along] = [sections.map(curves.get), rails.map(curves.get)];
      const surface = gordonSurface(across, sectionsAt, along, railsAt);
      return bodies.add(patchOf(oc, surface, surface.u, surface.v));
    },
  };
}
