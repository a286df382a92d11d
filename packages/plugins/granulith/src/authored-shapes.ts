import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { resolveShapeName, uniqueShapeName, type UsedNames } from '@zorlen/gltf';
import type { GivenNames } from '@zorlen/kinematics';
import { Body } from '@zorlen/voxels';
import { isAuthoredMesh, validateMeshArrays } from './authored-meshes.ts';
import {
  snapshotMaterial,
  snapshotResources,
  type Material,
  type ModelResources,
} from './materials.ts';
import type { CollectedMesh } from './mesh-sink.ts';

export interface NamedShape {
  /** A name that is unique in the model. */
  readonly name: string;
  readonly source: Body | CollectedMesh;
  readonly material?: Material;
}

export interface AuthoredShapes {
  readonly shapes: readonly NamedShape[];
  readonly givenNames: GivenNames;
  readonly resources?: ModelResources;
}

/**
 * A model returns a body or a mesh, a record of such a `shape` with its `name` and its glTF `material`, or a list of these.
 * One whose materials show pictures returns a record with the list as `shapes`, and with the `images`, `textures` and
 * `samplers` of glTF.
 */
export function readShapes(returned: unknown): AuthoredShapes {
  const model: PlainRecord =
    isPlainRecord(returned) && 'shapes' in returned ? returned : { shapes: returned };
  const resources = snapshotResources(model);
  const textureCount = resources?.textures?.length ?? 0;
  const usedNames: UsedNames = new Map();
  const givenNames: GivenNames = new Map();
  const shapes = [model['shapes']].flat().map((value: unknown, index) => {
    const isNamed = isPlainRecord(value) && !isAuthoredMesh(value);
    const { name, shape, material }: PlainRecord = isNamed ? value : { shape: value };
    const authored = typeof name === 'string' ? name : undefined;
    const wanted = resolveShapeName({ index, name: authored, source: 'authored' });
    const unique = uniqueShapeName(wanted, usedNames, givenNames);
    const looks = snapshotMaterial(material, `material of shape ${index + 1}`, textureCount);
    return {
      name: unique,
      source: sourceOf(shape, unique, index),
      ...(looks && { material: looks }),
    };
  });
  return { shapes, givenNames, ...(resources && { resources }) };
}

function sourceOf(shape: unknown, name: string, index: number): Body | CollectedMesh {
  if (shape instanceof Body) return shape;
  if (isAuthoredMesh(shape)) return validateMeshArrays(shape, `shape '${name}'`);
  throw new TypeError(
    `The model must return bodies, or records { name, shape }; number ${index + 1} is neither.`,
  );
}
