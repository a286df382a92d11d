import type { Bounds } from '@zorlen/gltf';
import type { OpenCascadeInstance } from '@zorlen/opencascade';
import type { SpanAttributes } from '@zorlen/runtime';
import type { AnyShape } from 'replicad';
import type { ShapeIdentity, ShapeMesh } from '../handle.ts';
import { inspectReplicadShapeIdentity } from '../render/shape-identity.ts';

const DECAY_RENDERS = 8;
const MAX_PARTNERS = 1000;
const MAX_BYTES = 256 * 1024 * 1024;

/** What is kept of one solid, wherever it is placed. */
interface MeshPartner {
  /** The number of the render that used it last. */
  lastUsed: number;
  readonly meshes: Map<string, KeptMeshes>;
  /** The solid's boxes by its turn, without its place: copies in a row have one box in common. */
  readonly boxes: Map<string, Bounds | undefined>;
}

interface KeptMeshes {
  lastUsed: number;
  readonly bytes: number;
  /** One for each copy of the solid. */
  readonly meshes: readonly ShapeMesh[];
}

export type ReplicadMeshMemo = ReturnType<typeof createReplicadMeshMemo>;

/**
 * Carries meshes and boxes from one render to the next, so that only what has changed is meshed again. Whoever renders
 * closes each render with `memoAttributes`.
 */
export function createReplicadMeshMemo(openCascade: OpenCascadeInstance) {
  const partners = new Map<string, MeshPartner>(); // the least recently used first
  const counts = { hits: 0, misses: 0, boxHits: 0, boxMisses: 0, evicted: 0 };
  let render = 0;
  let bytes = 0;
  let occurrences = new WeakMap<AnyShape, ShapeIdentity>();
  const shapes = new WeakMap<ShapeIdentity, AnyShape>();
  // Exports are finer than views. Their meshes are kept apart, for another export of the same model.
  let openExport: Map<string, readonly ShapeMesh[]> | undefined;
  let lastExport = new Map<string, readonly ShapeMesh[]>();

  function readOccurrence(shape: AnyShape): ShapeIdentity {
    return occurrences.getOrInsertComputed(shape, () => {
      const info = inspectReplicadShapeIdentity(openCascade, shape);
      shapes.set(info, shape);
      return info;
    });
  }

  function partnerOf({ partnerKey }: ShapeIdentity): MeshPartner | undefined {
    if (partnerKey === '') return undefined;
    const partner = partners.get(partnerKey) ?? {
      lastUsed: render,
      meshes: new Map(),
      boxes: new Map(),
    };
    if (!openExport) {
      partner.lastUsed = render;
      partners.delete(partnerKey);
    }
    partners.set(partnerKey, partner);
    return partner;
  }

  /** Gives the meshes that were stored under the key, if they all have what is wanted. */
  function lookup(
    info: ShapeIdentity,
    key: string,
    usable: (mesh: ShapeMesh) => boolean,
  ): readonly ShapeMesh[] | undefined {
    const kept = partnerOf(info)?.meshes.get(key);
    const exportKey = `${info.partnerKey} ${key}`;
    const found = [kept?.meshes, openExport?.get(exportKey), lastExport.get(exportKey)].find(
      (meshes) => meshes?.every(usable),
    );
    counts[found ? 'hits' : 'misses'] += 1;
    if (kept && !openExport) kept.lastUsed = render;
    if (found && found !== kept?.meshes) openExport?.set(exportKey, found);
    return found;
  }

  /**
   * Takes the place of the mesh that OpenCascade has left on the shape. Its edges, which other shapes have too, would
   * collect the meshes of all of them.
   */
  function store(info: ShapeIdentity, key: string, meshes: readonly ShapeMesh[]): void {
    openCascade.BRepTools.Clean(shapes.get(info)!.wrapped, true);
    const partner = partnerOf(info);
    if (!partner) return;
    if (openExport) {
      openExport.set(`${info.partnerKey} ${key}`, meshes);
      return;
    }
    drop(partner, key);
    const kept = { lastUsed: render, bytes: bytesOf(meshes), meshes };
    partner.meshes.set(key, kept);
    bytes += kept.bytes;
  }

  function drop({ meshes }: MeshPartner, key: string): void {
    bytes -= meshes.get(key)?.bytes ?? 0;
    meshes.delete(key);
  }

  /** The box around a shape's own geometry, whatever mesh it has. Nothing for a shape without a finite size. */
  function boxOf(shape: AnyShape): Bounds | undefined {
    const info = readOccurrence(shape);
    const boxes = partnerOf(info)?.boxes;
    const [a, b, c, x = 0, d, e, f, y = 0, g, h, i, z = 0] = info.locationMatrix;
    const turn = [a, b, c, d, e, f, g, h, i].join();
    counts[boxes?.has(turn) ? 'boxHits' : 'boxMisses'] += 1;
    const box = boxes?.getOrInsertComputed(turn, () => measureAtOrigin(openCascade, shape));
    const shift = (corner: readonly number[]) => corner.map((at, axis) => at + [x, y, z][axis]!);
    return box && { min: shift(box.min), max: shift(box.max) };
  }

  /** The diagonal of the box around all shapes; NaN when there is none. */
  function diagonal(shapes: readonly AnyShape[]): number {
    const boxes = shapes.map(boxOf).filter((box) => box !== undefined);
    if (boxes.length === 0) return NaN;
    const extents = [0, 1, 2].map((axis) => {
      const least = boxes.reduce((least, { min }) => Math.min(least, min[axis]!), Infinity);
      return boxes.reduce((most, { max }) => Math.max(most, max[axis]!), -Infinity) - least;
    });
    return Math.hypot(...extents);
  }

  /** Lets go of what was last used long ago and, where there is too much, of all that this render didn't use. */
  function endRender(): void {
    lastExport = new Map();
    const isStale = ({ lastUsed }: { readonly lastUsed: number }) =>
      render - lastUsed >= DECAY_RENDERS ||
      (lastUsed < render && (partners.size > MAX_PARTNERS || bytes > MAX_BYTES));
    for (const [partnerKey, partner] of partners) {
      // A solid that stays in use gets new meshes whenever it is moved.
      for (const [key, kept] of partner.meshes) if (isStale(kept)) drop(partner, key);
      if (isStale(partner)) evict(partnerKey, partner);
    }
    occurrences = new WeakMap(); // a forgotten solid gets another key
    render += 1;
  }

  function evict(partnerKey: string, partner: MeshPartner): void {
    for (const key of partner.meshes.keys()) drop(partner, key);
    partners.delete(partnerKey);
    openCascade.ReplicadShapeIdentity.Forget(partnerKey);
    counts.evicted += 1;
  }

  return {
    readOccurrence,
    lookup,
    store,
    boxOf,
    diagonal,
    endRender,
    /** Looks for an export's meshes among those of views too, but leaves these as they are. */
    duringExport<Result>(work: () => Result): Result {
      openExport = new Map();
      try {
        return work();
      } finally {
        lastExport = openExport;
        openExport = undefined;
      }
    },
    stats: () => ({ ...counts, partners: partners.size, bytes }),
    dispose() {
      for (const [partnerKey, partner] of partners) evict(partnerKey, partner);
    },
  };
}

function measureAtOrigin(oc: OpenCascadeInstance, { wrapped }: AnyShape): Bounds | undefined {
  using location = wrapped.Location();
  using turn = location.Transformation();
  using nowhere = new oc.gp_Vec(0, 0, 0);
  turn.SetTranslationPart(nowhere);
  using turnedLocation = new oc.TopLoc_Location(turn);
  using turned = wrapped.Located(turnedLocation);
  using box = new oc.Bnd_Box();
  oc.BRepBndLib.Add(turned, box, false);
  if (box.IsVoid()) return undefined;
  const min = [box.GetXMin(), box.GetYMin(), box.GetZMin()];
  const max = [box.GetXMax(), box.GetYMax(), box.GetZMax()];
  return [...min, ...max].every(Number.isFinite) ? { min, max } : undefined;
}

function bytesOf(meshes: readonly ShapeMesh[]): number {
  const arrays = meshes.flatMap(({ faces, edges }) => [
    faces.vertices,
    faces.normals,
    faces.triangles,
    faces.texCoords,
    faces.tangents,
    edges?.lines,
  ]);
  return arrays.reduce((sum, array) => sum + (array?.byteLength ?? 0), 0);
}

/** Closes a render, and tells what of it was kept from earlier ones. */
export function memoAttributes(memo: ReplicadMeshMemo): SpanAttributes {
  memo.endRender();
  const { hits, misses, boxHits, boxMisses, evicted, partners, bytes } = memo.stats();
  return {
    meshMemoHits: hits,
    meshMemoMisses: misses,
    meshMemoBoxHits: boxHits,
    meshMemoBoxMisses: boxMisses,
    meshMemoEvicted: evicted,
    meshMemoPartners: partners,
    meshMemoBytes: bytes,
  };
}
