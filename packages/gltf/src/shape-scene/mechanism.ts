import {
  isPartAlone,
  resolveMechanismComponents,
  toMechanismKernelIssue,
  transformMechanism,
} from '@zorlen/kinematics';
import type { KernelIssue, MechanismDocument } from '@zorlen/types';
import { gltfFrame, modelingFrame, resolveCoordinateTransform } from '../frames.ts';
import type { VertexTransformOptions } from '../vertex-transforms.ts';

const toYUp = resolveCoordinateTransform({
  source: { ...modelingFrame, metersPerUnit: 1 },
  target: gltfFrame,
});

/** Brings a model's mechanism into the frame and unit of its file. A faulty one is reported, and left out. */
export function convertMechanism({
  kernelId,
  value,
  componentIds,
  transformOptions: { coordinateSystem, unit },
  onIssues,
}: {
  readonly kernelId: string;
  /** The mechanism as the model wrote it, naming shapes, if it did. */
  readonly value: unknown;
  /** The component that each shape became, by the shape's name. */
  readonly componentIds: ReadonlyMap<string, string>;
  readonly transformOptions: VertexTransformOptions;
  onIssues(issues: readonly KernelIssue[]): void;
}): MechanismDocument | undefined {
  if (value === undefined || isPartAlone(value, componentIds)) return undefined;
  const resolved = resolveMechanismComponents({ source: value, componentIds });
  const result =
    resolved.status === 'invalid'
      ? resolved
      : transformMechanism({
          mechanism: resolved.mechanism,
          units: {
            length: unit?.length === 'millimeter' ? 'mm' : 'm',
            angle: resolved.mechanism.units.angle,
          },
          matrix: coordinateSystem === 'z-up' ? undefined : toYUp.matrix,
        });
  if (result.status !== 'invalid') return result.mechanism;
  onIssues(result.issues.map((issue) => toMechanismKernelIssue({ issue, kernelId })));
  return undefined;
}
