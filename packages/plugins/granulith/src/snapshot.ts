/*
 * Writes a handle as raw bytes and JSON text, and reads it back with checks. Vertices, triangles
 * and picture data stay binary, while materials and the remaining facts become text. Pictures are
 * parted from their descriptions on the way out and joined again by position on the way in, so
 * both lists must keep the same order. Reading checks the outer shape first, then the facts, then
 * resources, and materials last, since these are read against the number of textures.
 */
import { getOwn, isPlainRecord, type JsonValue } from '@zorlen/core';
import type { NativeHandleSnapshot } from '@zorlen/runtime';
import type { KernelIssue } from '@zorlen/types';
import { z } from 'zod';
import { snapshotMaterial, snapshotResources } from './materials.ts';
import { regionSchema } from './options.ts';
import type { GranulithHandle, VoxelTessellationReport } from './shapes.ts';

/**
 * Twelve bytes are three four-byte numbers, one vertex or one triangle: 24 bytes pass, 20 don't,
 * and none at all pass.
 */
const triples = z.instanceof(Uint8Array).refine(({ byteLength }) => byteLength % 12 === 0);
const bytes = z.instanceof(Uint8Array);

/** What is only JSON is kept as its text. */
const snapshotSchema = z.object({
  shapes: z.array(
    z.object({
      name: z.string(),
      material: z.string().nullable(),
      lane: z.enum(['exact', 'fast']),
      vertices: triples,
      triangles: triples,
    }),
  ),
  pictures: z.array(bytes),
  facts: z.string(),
});

/**
 * Whatever else the handle holds lands in `facts` by itself. Reading is stricter: a new field also
 * has to be named in factsSchema and in deserializeHandle, or it is dropped there.
 */
export function serializeHandle({
  handle: { shapes, resources, ...facts },
}: {
  readonly handle: GranulithHandle;
}): NativeHandleSnapshot {
  const { images = [], ...textures } = resources ?? {};
  // JSON would turn the bytes into an object with a key for each one, so they travel in `pictures`
  // instead.
  const imageFacts = images.map(({ data: _data, ...image }) => image);
  return {
    shapes: shapes.map(({ name, vertices, triangles, material, lane }) => ({
      name,
      material: material ? JSON.stringify(material) : null,
      lane,
      vertices: bytesOf(vertices),
      triangles: bytesOf(triangles),
    })),
    pictures: images.map(({ data }) => data),
    facts: JSON.stringify({
      ...facts,
      ...(resources && { resources: { ...textures, images: imageFacts } }),
    }),
  };
}

/**
 * A view, not a copy, so the snapshot shares memory with the mesh. Offset and length are passed on
 * because the array may cover just a part of its buffer.
 */
function bytesOf({ buffer, byteOffset, byteLength }: Float32Array | Uint32Array): Uint8Array {
  return new Uint8Array(buffer, byteOffset, byteLength);
}

/**
 * The tessellation is let through unchecked here, as snapshotTessellation checks it with messages
 * of its own.
 */
const factsSchema = z.object({
  region: regionSchema.optional(),
  tessellation: z.unknown(),
  mechanism: z.json().optional(),
  mechanismIssues: z.array(z.looseObject({ message: z.string(), code: z.string() })).optional(),
  resources: z
    .looseObject({ images: z.array(z.looseObject({})), textures: z.array(z.unknown()).optional() })
    .optional(),
});

export function deserializeHandle({
  serialized,
}: {
  readonly serialized: NativeHandleSnapshot;
}): GranulithHandle {
  // A wrong outer shape gives this one message; faulty facts surface as the errors of JSON.parse
  // or Zod.
  const { success, data } = snapshotSchema.safeParse(serialized);
  if (!success) throw new TypeError('Invalid Granulith serialized handle.');
  const { region, mechanism, mechanismIssues, ...facts } = factsSchema.parse(
    JSON.parse(data.facts),
  );
  // The position is all that links an image to its bytes.
  const images = facts.resources?.images.map((image, at) => ({
    ...image,
    data: data.pictures[at],
  }));
  const resources = facts.resources && snapshotResources({ ...facts.resources, images });
  const textureCount = resources?.textures?.length ?? 0;
  const tessellation = snapshotTessellation(facts.tessellation);
  return {
    shapes: data.shapes.map(({ material, vertices, triangles, ...shape }) => ({
      ...shape,
      ...(material !== null && {
        material: snapshotMaterial(
          JSON.parse(material),
          `material of ${shape.name}`,
          textureCount,
        )!,
      }),
      // Copied, since a view of the bytes may begin between two numbers
      vertices: new Float32Array(new Uint8Array(vertices).buffer),
      triangles: new Uint32Array(new Uint8Array(triangles).buffer),
    })),
    ...(resources && { resources }),
    ...(region && { region }),
    ...(tessellation && { tessellation }),
    ...(mechanism !== undefined && { mechanism: mechanism as JsonValue }),
    ...(mechanismIssues && { mechanismIssues: mechanismIssues as unknown as KernelIssue[] }),
  };
}

/**
 * These must be in a stored report; the optional ones may be missing, as for a model made of ready
 * meshes only.
 */
const amounts = ['triangles', 'vertices', 'elapsed'] as const;
const optionalAmounts = ['voxelSize', 'activeVoxels', 'memoryBytes'] as const;

export function snapshotTessellation(report: unknown): VoxelTessellationReport | undefined {
  if (report === undefined) return undefined;
  const invalid = (problem: string) =>
    new TypeError(`Invalid Granulith serialized tessellation: ${problem}`);
  if (!isPlainRecord(report)) throw invalid('it must be a record.');
  // Copies known keys only, so others are dropped. The inner pair survives the flattening as an
  // entry for Object.fromEntries, while an empty list leaves the key out. NaN fails both
  // comparisons and is refused.
  const kept = [...amounts, ...optionalAmounts].flatMap((key) => {
    const amount = getOwn(report, key);
    if (amount === undefined && optionalAmounts.includes(key as never)) return [];
    if (typeof amount === 'number' && amount >= 0 && amount < Infinity) return [[key, amount]];
    throw invalid(`${key} must be a nonnegative number.`);
  });
  const { adaptivity, relax } = report;
  // Either key alone starts the check: { adaptivity: 0.5 } passes, while { relax: true } throws
  // for want of an adaptivity. The relax value is checked but not carried over.
  const isAdaptive = Object.hasOwn(report, 'adaptivity') || Object.hasOwn(report, 'relax');
  const isSound =
    typeof adaptivity === 'number' &&
    adaptivity > 0 &&
    adaptivity < 1 &&
    (relax === undefined || typeof relax === 'boolean');
  if (isAdaptive && !isSound) {
    throw invalid('adaptivity must be in (0, 1), and a stored relax must be a boolean beside it.');
  }
  return {
    ...Object.fromEntries(kept),
    ...(isAdaptive && { adaptivity }),
  } as VoxelTessellationReport;
}
