/*
 * Runs each kind of guarded step on bodies of the kernel it is loaded in. Requests name faces and
 * edges by number, which the steps look up in the body's own lists before they call the kernel.
 * Results pair a value with a list of bodies, the form that `_encoded` packs.
 */
import type { BrepId } from '@zorlen/nurbs-kernel';
import { ext, k } from '../kernel/module.ts';
import type { BodyReference } from './bundle.ts';
import type { ProbeSteps } from './requests.ts';

/** What a step made. The value refers to the bodies by their places in the list. */
export interface StepResult {
  readonly value: unknown;
  readonly bodies: readonly BrepId[];
}

const first: BodyReference = { $body: 0 };

/** The guarded steps as the probe worker runs them, on bodies that it owns. */
export const steps: {
  /**
   * Mapping over `ProbeSteps` makes a kind without a runner a type error.
   */
  readonly [Op in keyof ProbeSteps]: (
    bodies: readonly BrepId[],
    request: ProbeSteps[Op],
  ) => StepResult;
} = {
  boolean([body, ...tools], { operation }) {
    // Tools are applied one after another, each to the result so far: [a, b, c] gives (a with b)
    // with c. Without tools the body comes back as it is.
    const combined = tools.reduce((target, tool) => ext.boolean(target, tool, operation), body!);
    return { value: first, bodies: [combined] };
  },

  round_edges([body], { edges, request }) {
    const items = k.brep_edges(body!);
    const record = ext.round_edges(
      body!,
      edges.map((index) => items[index]!),
      request,
    );
    // The kernel call gives a record, so the body that was passed in goes back beside it.
    return { value: [first, record], bodies: [body!] };
  },

  fillet_preview([body], { edges, distance }) {
    const items = k.brep_edges(body!);
    const bodies = ext.fillet_preview(
      body!,
      edges.map((index) => items[index]!),
      distance,
    );
    return { value: bodies.map((_, at): BodyReference => ({ $body: at })), bodies };
  },

  shell_brep([body], { openings, thickness, outward, sharp }) {
    const faces = k.brep_faces(body!);
    const open = openings.map((index) => faces[index]!);
    return { value: first, bodies: [ext.shell_brep(body!, open, thickness, outward, sharp)] };
  },

  thicken_sheet([body], { distance, sharp }) {
    return { value: first, bodies: [ext.thicken_sheet(body!, distance, sharp)] };
  },

  offset_brep([body], { distance }) {
    return { value: first, bodies: [ext.offset_brep(body!, distance)] };
  },

  surface_fillet(bodies, { radius, sides }) {
    // Only the first face of each body counts, and the order of the bodies must match that of
    // `sides`.
    const [a, b] = bodies.map((body) => k.brep_faces(body)[0]!);
    return { value: first, bodies: [ext.surface_fillet(a!, b!, radius, ...sides)] };
  },

  defeature([body], { groups, rebuild }) {
    const faces = k.brep_faces(body!);
    const features = groups.map((group) => group.map((index) => faces[index]!));
    const { brep, added } = ext.defeature(body!, features, rebuild);
    // Without a resulting body the list stays empty, and the value must then hold no reference, or
    // decoding would look for a body 0 that isn't there.
    return { value: { brep: brep && first, added }, bodies: brep ? [brep] : [] };
  },
};
