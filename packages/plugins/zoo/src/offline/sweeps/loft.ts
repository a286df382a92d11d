import { OcKernelError } from '@zorlen/opencascade';
import type { OfflineProfile, SweepResult } from '../entities.ts';
import { badRequest, OfflineEngineError } from '../errors.ts';
import type { Face, Native, OpenCascadeInstance, Shape, Wire } from '../native-types.ts';
import { orientOutward } from '../orientation.ts';
import { exploredShapes } from '../subshapes.ts';
import { walkWire } from '../topology/walks.ts';
import { generatedFaceOf, recordSweep, type MintId } from './face-ids.ts';
import { mergeFaces } from './merge-faces.ts';
import { wireFromEdges } from './profile-wires.ts';

export interface LoftOptions {
  /** Whether the surface runs straight from section to section. Other lofts are smooth. */
  readonly ruled: boolean;
  /** Whether the loft is a solid, and no open surface. */
  readonly solid?: boolean;
}

/** Leads a body or a surface through the outlines of profiles. */
export function loftProfiles(
  oc: OpenCascadeInstance,
  profiles: readonly OfflineProfile[],
  { ruled, solid = true }: LoftOptions,
  mint: MintId,
): SweepResult {
  const sections = profiles.map((profile) => sectionWire(oc, profile, solid));
  const edgeCounts = new Set(
    sections.map((wire) => exploredShapes(oc, wire, 'TopAbs_EDGE').length),
  );
  const loft = new oc.BRepOffsetAPI_ThruSections(solid, ruled, 1e-6);
  loft.CheckCompatibility(edgeCounts.size > 1);
  for (const wire of sections) loft.AddWire(wire);
  const shape = buildLoft(oc, loft, 'Loft failed');
  const recorded = recordSweep(oc, {
    profile: profiles[0]!,
    sideFace: (edge) => generatedFaceOf(oc, loft, edge),
    startCap: loft.FirstShape(),
    endCap: loft.LastShape(),
    mint,
  });
  return { ...recorded, shape: solid ? orientOutward(oc, shape) : shape };
}

/** Builds a loft, or throws an engine's error with this message. */
export function buildLoft(
  oc: OpenCascadeInstance,
  loft: Native<'BRepOffsetAPI_ThruSections'>,
  failure: string,
): Shape {
  try {
    loft.Build(new oc.Message_ProgressRange());
    if (loft.IsDone()) return loft.Shape();
  } catch (error) {
    if (!(error instanceof OcKernelError)) throw error;
  }
  throw new OfflineEngineError(failure, 'internal_engine');
}

function sectionWire(oc: OpenCascadeInstance, profile: OfflineProfile, isSolid: boolean): Wire {
  const { faces, curves } = profile;
  const [face, ...others] = mergeFaces(oc, faces);
  if (others.length > 0) throw badRequest('A loft section encloses several areas');
  if (face) return alignedOuterWire(oc, profile, face);
  if (isSolid || curves.length === 0) throw badRequest('A loft section does not enclose an area');
  return wireFromEdges(
    oc,
    curves.map(({ edge }) => edge),
  );
}

/** The outline of a section, from the profile's first curve on, so that all sections begin alike. */
export function alignedOuterWire(
  oc: OpenCascadeInstance,
  { curves, firstCurveId }: OfflineProfile,
  face: Face,
): Wire {
  const outline = oc.BRepTools.OuterWire(face);
  const first = curves.find(({ id }) => id === firstCurveId)?.edge;
  const edges = walkWire(oc, outline);
  const at = first ? edges.findIndex((edge) => edge.IsSame(first)) : -1;
  if (at <= 0) return outline;
  const aligned = new oc.BRepBuilderAPI_MakeWire();
  for (const edge of [...edges.slice(at), ...edges.slice(0, at)]) aligned.Add(edge);
  return aligned.IsDone() ? aligned.Wire() : outline;
}
