import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { Body } from '../bodies/body.ts';
import type { RawCalls, SkinCalls } from '../contract.ts';
import type { Curve } from '../curves/data.ts';
import type { Kernel } from '../objects.ts';
import { notSupported } from '../runtime/failures.ts';
import type { Surface } from '../surfaces/data.ts';
import type { Vector } from '../vectors.ts';

/** Faces through rows of sections. */
export interface SkinPlan {
  /** Each a row of curves: the curves at one place in all sections make one face. */
  readonly sections: readonly (readonly Curve[])[];
  /** Of the surfaces across the sections, at most. Two sections without conditions make ruled faces. */
  readonly degree: number;
  /** The surfaces' parameter at each section, rising from 0: by default as the sections lie apart. */
  readonly at?: readonly number[];
  /** Whether the skin runs on from the last section to the first. `at` then ends with the parameter there. */
  readonly closed?: boolean;
  /** Whether the ends get flat faces, so that a solid comes out. */
  readonly cap?: boolean;
  /** How the skin leaves the first section and reaches the last one. */
  readonly start?: EndCondition;
  readonly end?: EndCondition;
}

/** A direction, or a surface that the skin continues. */
export type EndCondition = { readonly direction: Vector } | { readonly surface: Surface };

/** The body of a skin. Operations that put sections along something of their own make them and call this. */
export function skinBody(_oc: OpenCascadeInstance, _plan: SkinPlan): Body {
  throw notSupported('sections do not skin yet', 'extrude or revolve them');
}

export function skinCalls(_kernel: Kernel): Pick<RawCalls, keyof SkinCalls> {
  const refuse = () => {
    throw notSupported('sections do not skin yet', 'extrude or revolve them');
  };
  return { create_skin_primitive: refuse, skin: refuse, gordon: refuse };
}
