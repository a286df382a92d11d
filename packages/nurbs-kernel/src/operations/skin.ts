import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from '../bodies/body.ts';
import { patchOf } from '../bodies/patch.ts';
import type { RawCalls, SkinCalls } from '../contract.ts';
import type { Curve } from '../curves/data.ts';
import type { Kernel } from '../objects.ts';
import { notSupported } from '../runtime/failures.ts';
import { gordonSurface } from './gordon.ts';
import { longestAxisFirst } from './planar-faces.ts';
import { bodyOfBands, linkColumns } from './skin-body.ts';
import { bandsThrough, columnOf, placesOf, type EndSpeeds } from './skin-surfaces.ts';

/** Faces through rows of sections. */
export interface SkinPlan {
  /**
   * Each a row of curves: the curves at one place in all sections make one face. Curves that run end to end have faces
   * that share an edge; several outlines follow one another.
   */
  readonly sections: readonly (readonly Curve[])[];
  /** Of the surfaces across the sections, at most. With 1 there are faces of their own between two sections. */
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
  readonly startSpeeds?: EndSpeeds;
  readonly endSpeeds?: EndSpeeds;
}

/** The body of a skin. Operations that lay sections along something of their own make them and call this. */
export function skinBody(oc: OpenCascadeInstance, plan: SkinPlan): Body {
  const { degree, closed = false, cap = false, startSpeeds, endSpeeds } = plan;
  const sections = plan.sections.map((section) => section.map(longestAxisFirst));
  const { columns, nodes } = linkColumns(
    sections[0]!.map((_, at) => columnOf(sections.map((section) => section[at]!))),
  );
  const places = plan.at ?? placesOf(columns, closed);
  const bands = bandsThrough(columns, places, degree, closed, startSpeeds, endSpeeds);
  const levels = sections.map((curves, section) => ({
    curves,
    forms: columns.map((column) => column[section]!),
  }));
  // Smooth faces run past the sections between the ends.
  const bounds = bands.length > 1 ? levels : closed ? [levels[0]!] : [levels[0]!, levels.at(-1)!];
  return bodyOfBands(oc, bounds, bands, nodes, cap);
}

export function skinCalls({ oc, bodies, curves }: Kernel): Pick<RawCalls, keyof SkinCalls> {
  const sectionsOf = (ids: readonly number[], counts: readonly number[]) => {
    let first = 0;
    return counts.map((count) => ids.slice(first, (first += count)).map(curves.get));
  };
  return {
    create_skin_primitive: (counts, ids, degree, cap) =>
      bodies.add(skinBody(oc, { sections: sectionsOf(ids, counts), degree, cap })),
    skin(ids, counts, degree, start, end, closed, cap, startFace, endFace) {
      if (start.length > 0 || end.length > 0 || startFace || endFace) {
        throw notSupported('tangents at the ends of a skin', 'add a section near the end');
      }
      const sections = sectionsOf(ids, counts);
      return [bodies.add(skinBody(oc, { sections, degree, closed, cap })), 0, 0];
    },
    gordon(sections, sectionsAt, rails, railsAt) {
      const [across, along] = [sections.map(curves.get), rails.map(curves.get)];
      const surface = gordonSurface(across, sectionsAt, along, railsAt);
      return bodies.add(patchOf(oc, surface, surface.u, surface.v));
    },
  };
}
