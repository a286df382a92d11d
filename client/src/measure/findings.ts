import { MathUtils, Vector3 } from 'three';
import type { Feature } from './features.ts';
import { isOnFace } from './outlines.ts';

/** What a measurement tells: a length in metres, or an angle in degrees. */
export interface Finding {
  readonly kind: 'length' | 'radius' | 'diameter' | 'distance' | 'clearance' | 'angle';
  readonly value: number;
  /** Whether it was taken along short lines in place of the true curve, and may be a little short. */
  readonly isAbout?: boolean;
  /** The two points between which the measurement is shown. */
  readonly points: readonly [Vector3, Vector3];
  /** The two features that it was taken between. */
  readonly between?: readonly [Feature, Feature];
}

/** In metres. A shorter distance is shown as 0 mm. */
export const TOUCHING = 5e-6;
const PARALLEL = 1e-3; // the sine of the angle: about a twentieth of a degree
const STRAIGHT_ALONG = 1 - 1e-6; // the cosine. From above, the view is a little off.

/** What one feature tells by itself, or two of them together. */
export function measure(one: Feature, other?: Feature): Finding[] {
  if (!other) return ownOf(one);
  return between(one, other).map((finding) => ({ ...finding, between: [one, other] }));
}

/**
 * How far a distance goes along each axis, where it goes along several. From above, the floor of a tray and its rim seem
 * level: only this tells a compartment's width from a line that also climbs its wall.
 */
export function alongAxes({ value, points: [from, to] }: Finding): readonly AxisLength[] {
  const apart = to.clone().sub(from);
  const lengths = axes.map((axis) => ({ axis, length: Math.abs(apart[axis]) }));
  const told = lengths.filter(({ length }) => length > Math.max(TOUCHING, value * PARALLEL));
  return told.length > 1 ? told : [];
}

/**
 * What a drawing from this side would tell. Who looks straight along an axis doesn't see how far a distance goes along it.
 * Of faces, and of edges that lean towards the eye, only the whole distance is one that the part has.
 */
export function seenFrom(sight: Vector3, finding: Finding): Finding {
  const axis = axes.find((one) => Math.abs(sight[one]) > STRAIGHT_ALONG);
  if (finding.kind !== 'distance' || !axis) return finding;
  if (!finding.between?.every((feature) => liesAcross(axis, feature))) return finding;
  const [from, to] = finding.points;
  const value = to.clone().sub(from).setComponent(axes.indexOf(axis), 0).length();
  return value > TOUCHING ? { ...finding, value } : finding;
}

function liesAcross(axis: Axis, feature: Feature): boolean {
  if (feature.kind !== 'straight') return feature.kind === 'corner' || feature.kind === 'arc';
  return Math.abs(feature.to[axis] - feature.from[axis]) < TOUCHING;
}

export interface AxisLength {
  readonly axis: Axis;
  readonly length: number;
}

const axes = ['x', 'y', 'z'] as const;
type Axis = (typeof axes)[number];

function ownOf(feature: Feature): Finding[] {
  switch (feature.kind) {
    case 'straight': {
      const { from, to } = feature;
      return [{ kind: 'length', value: from.distanceTo(to), points: [from, to] }];
    }
    case 'curve':
      return [
        { kind: 'length', value: feature.length, isAbout: true, points: [feature.at, feature.at] },
      ];
    case 'arc':
    case 'cylinder': {
      const { radius, isWhole } = feature;
      const center = feature.kind === 'arc' ? feature.center : feature.at;
      const axis = feature.kind === 'arc' ? feature.normal : feature.axis;
      const [rim, opposite] = [radius, -radius].map((way) =>
        center.clone().addScaledVector(across(axis), way),
      ) as [Vector3, Vector3];
      // Drills and rods are sold by their diameters.
      if (isWhole) return [{ kind: 'diameter', value: 2 * radius, points: [opposite, rim] }];
      return [{ kind: 'radius', value: radius, points: [center, rim] }];
    }
    default:
      return [];
  }
}

/** Features without the bounds that they have: distances are told to the whole line or plane. */
type Form =
  | { readonly kind: 'point'; readonly at: Vector3 }
  | { readonly kind: 'line' | 'plane'; readonly at: Vector3; readonly direction: Vector3 };

function formOf(feature: Feature): Form | undefined {
  switch (feature.kind) {
    case 'straight': {
      const { from, to } = feature;
      const direction = to.clone().sub(from).normalize();
      return { kind: 'line', at: from.clone().lerp(to, 0.5), direction };
    }
    case 'arc':
      return { kind: 'point', at: feature.center };
    case 'cylinder':
      return { kind: 'line', at: feature.at, direction: feature.axis };
    case 'plane':
      return { kind: 'plane', at: feature.at, direction: feature.normal };
    case 'corner':
      return { kind: 'point', at: feature.at };
    case 'curve':
      return feature.place && { kind: 'point', at: feature.place };
    default:
      return undefined; // any point of a surface would be as good as another
  }
}

const order = { point: 0, line: 1, plane: 2 };

function between(one: Feature, other: Feature): Finding[] {
  const areSides = one.kind === 'plane' && other.kind === 'plane';
  if (one.place && other.place && !areSides) {
    const straight = straightTo(other, one.place) ?? straightTo(one, other.place);
    return [straight ?? distance(one.place, other.place)];
  }
  const forms = [formOf(one), formOf(other)].filter((form) => form !== undefined);
  const [a, b] = forms.toSorted((x, y) => order[x.kind] - order[y.kind]);
  if (!a || !b) return [];
  if (b.kind === 'point') return [distance(a.at, b.at)];
  const foot = b.kind === 'line' ? footOnLine(a.at, b) : footOnPlane(a.at, b);
  if (a.kind === 'point') return [distance(a.at, foot)];

  const cosine = MathUtils.clamp(a.direction.dot(b.direction), -1, 1);
  // Cosines hardly change at small angles, which are the drafts of moulded parts.
  const sine = a.direction.clone().cross(b.direction).length();
  const isParallel = (a.kind === b.kind ? sine : Math.abs(cosine)) < PARALLEL;
  if (isParallel) return [distance(a.at, foot)];
  const angle = MathUtils.radToDeg(Math.acos(a.kind === 'plane' ? -cosine : Math.abs(cosine)));
  const value = a.kind === b.kind ? angle : 90 - angle;
  const told: Finding = { kind: 'angle', value, points: [a.at, b.at] };
  return a.kind === 'line' && b.kind === 'line' ? [told, ...shortest(a, b)] : [told];
}

/**
 * The shortest way from a place to a facet, as through a wall with a gentle bend. The endless plane of a ball's facet comes
 * far closer than the facet itself, and a line of a cut lies on the very sides that it goes along.
 */
function straightTo(facet: Feature, place: Vector3): Finding | undefined {
  if (facet.kind !== 'plane' || !facet.corners) return undefined;
  const { at, normal, corners } = facet;
  const told = distance(place, footOnPlane(place, { kind: 'plane', at, direction: normal }));
  return told.value > TOUCHING && isOnFace(corners, told.points[1]) ? told : undefined;
}

type Directed = Extract<Form, { readonly direction: Vector3 }>;

/** Lines that pass each other have a distance too. */
function shortest(a: Directed, b: Directed): Finding[] {
  const normal = a.direction.clone().cross(b.direction);
  const apart = b.at.clone().sub(a.at);
  const along = (direction: Vector3) =>
    apart.clone().cross(direction).dot(normal) / normal.lengthSq();
  const onA = a.at.clone().addScaledVector(a.direction, along(b.direction));
  const onB = b.at.clone().addScaledVector(b.direction, along(a.direction));
  const told = distance(onA, onB);
  return told.value > TOUCHING ? [told] : [];
}

function distance(from: Vector3, to: Vector3): Finding {
  return { kind: 'distance', value: from.distanceTo(to), points: [from, to] };
}

function footOnLine(point: Vector3, { at, direction }: Directed): Vector3 {
  return at.clone().addScaledVector(direction, point.clone().sub(at).dot(direction));
}

function footOnPlane(point: Vector3, { at, direction }: Directed): Vector3 {
  return point.clone().addScaledVector(direction, at.clone().sub(point).dot(direction));
}

function across(axis: Vector3): Vector3 {
  const other = Math.abs(axis.z) < 0.9 ? new Vector3(0, 0, 1) : new Vector3(1, 0, 0);
  return axis.clone().cross(other).normalize();
}
