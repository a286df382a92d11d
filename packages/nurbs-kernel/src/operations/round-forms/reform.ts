import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from '../../bodies/body.ts';
import { buildBody } from '../../bodies/build.ts';
import type { FaceData } from '../../bodies/data.ts';
import { type EdgeUse, usesOf } from '../../bodies/edge-angles.ts';
import type { Curve } from '../../curves/data.ts';
import { reversed } from '../../curves/ends.ts';
import { pointOn } from '../../curves/evaluate.ts';
import { noResult } from '../../runtime/failures.ts';
import { isoCurveOf } from '../../surfaces/iso-curve.ts';
import type { Vector } from '../../vectors.ts';
import { refit, RefitFailure, type RoughEdge } from '../refit/refit.ts';
import { isSmooth } from '../refit/rough-edit.ts';
import { withCorners } from './corners.ts';
import { mitreBetween } from './mitres.ts';
import { type Reformed, reformed, type RoundForm, runsAlong } from './sections.ts';
import { setBack } from './set-back.ts';

const SMOOTH = 1; // degree between faces that run into each other

/**
 * A body whose circular rounds have another form between the same borders. Only rounds along lines and arcs are
 * changed, since those keep one section all the way. A round ends where its new surface meets the faces around it, and
 * corners where rounds are blended get new faces.
 */
export function reformRounds(
  oc: OpenCascadeInstance,
  body: Body,
  rounds: readonly number[],
  form: RoundForm,
): Body {
  const { data } = body;
  const uses = usesOf(data);
  const forms = new Map(
    rounds.map((face) => [data.faces[face]!, reformed(data, data.faces[face]!, form)]),
  );
  const shapes = data.edges.map(({ curve }, edge) =>
    curve ? shapeOf(curve, uses[edge]!, forms) : ({ kind: 'tip' } as const),
  );
  const corners = new Set(
    shapes.flatMap((shape, edge) => {
      const others = uses[edge]!.filter(({ face }) => !forms.has(face));
      return shape.kind === 'section' ? others.map(({ face }) => face) : [];
    }),
  );
  const kept = [...data.faces.keys()].filter((face) => !corners.has(data.faces[face]!));
  const plan = planOf({
    vertices: data.vertices.map(({ point }) => ({ point, isSettled: true })),
    edges: data.edges.map(({ start, end }, edge) => {
      const shape = shapes[edge]!;
      return {
        start,
        end,
        shape: shape.kind === 'section' ? { ...shape, kind: 'settled' } : shape,
      };
    }),
    faces: kept.map((index) => {
      const face = data.faces[index]!;
      return { ...face, surface: forms.get(face)?.surface ?? face.surface };
    }),
    shells: data.shells.map(({ solid, faces }) => ({
      solid: corners.size > 0 ? -1 : solid,
      faces: faces.flatMap(({ face, natural }) => {
        const place = kept.indexOf(face);
        return place < 0 ? [] : [{ face: place, natural }];
      }),
    })),
  });
  const { tags, faceAttributes } = body;
  const built = buildBody(oc, plan, {
    tags: { faces: kept.map((face) => tags.faces[face]!), edges: tags.edges },
    attributes: kept.map((face) => faceAttributes[face]!),
  });
  if (corners.size === 0) return built;
  return withCorners(oc, form.setback > 0 ? setBack(oc, built, form.setback) : built);
}

function planOf(rough: Parameters<typeof refit>[0]) {
  try {
    return refit(rough);
  } catch (error) {
    if (!(error instanceof RefitFailure)) throw error;
    throw noResult('rounds of this form do not reach the faces around them');
  }
}

/** The section of a round, where another one, or a corner, goes on from it. */
interface Section {
  readonly kind: 'section';
  readonly curve: Curve;
}

/** Borders stay. Rounds that run on into each other, or into themselves, share their new section. */
function shapeOf(
  curve: Curve,
  uses: readonly EdgeUse[],
  forms: ReadonlyMap<FaceData, Reformed>,
): RoughEdge['shape'] | Section {
  const own = uses.flatMap(({ face, use }) => {
    const form = forms.get(face);
    return form ? [{ face, use, form }] : [];
  });
  const [first] = own;
  if (!first) return { kind: 'settled', curve };
  const { use, form } = first;
  const isBorder = form.range.some((border) => runsAlong(use, form.across, border));
  if (isBorder) return { kind: 'settled', curve };
  const [start, end] = [use.uv.from, use.uv.to].map((t) => pointOn(use.uv, t)) as [Vector, Vector];
  const along = start[1 - form.across]!;
  const isSection = runsAlong(use, form.across === 0 ? 1 : 0, along);
  const goesOn = own.length === uses.length || isSmooth(uses, curve, SMOOTH);
  if (!isSection || !goesOn) {
    // A round of the old form ends where it did.
    if (own.every((side) => side.form.surface === side.face.surface)) {
      return { kind: 'settled', curve };
    }
    if (isSection || own.length < 2) return { kind: 'meeting', near: curve };
    return { kind: 'settled', curve: mitreBetween(curve, first, own[1]!) };
  }
  const section = isoCurveOf(form.surface, form.across === 1, along, form.range);
  const isForward = end[form.across]! > start[form.across]!;
  return { kind: 'section', curve: isForward ? section : reversed(section) };
}
