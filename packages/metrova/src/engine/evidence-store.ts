/*
 * Provides the evidence of a model, from memory where possible. A request goes first to the loads
 * of this store, then to the evidence carried over from earlier runs, and last to the exporter,
 * whose bytes are checked against the limits and parsed. The carried map comes from outside and
 * outlives the store; its insertion order serves as the age of its entries.
 */
import { canonicalJson, messageOf, type JsonObject } from '@zorlen/core';
import { readGlbChunks } from '@zorlen/gltf';
import { metrovaCodes } from '../codes.ts';
import { readStepEvidence } from '../evidence/brep-evidence.ts';
import type { Evidence } from '../evidence/evidence.ts';
import { MeshEvidence } from '../evidence/mesh-evidence.ts';
import { trianglesOf } from '../evidence/triangles.ts';
import { MetrovaError, type MetrovaDiagnostic } from '../results.ts';
import {
  isSameSources,
  type ExportArtifact,
  type ExportRequest,
  type MetrovaExporter,
  type SourceFile,
} from './exporter.ts';
import type { EngineLimits } from './limits.ts';

export interface LoadedEvidence {
  readonly evidence: Evidence;
  readonly consumedSources: readonly SourceFile[] | undefined;
  readonly sourceRevision: ExportArtifact['sourceRevision'];
}

/** What was loaded for earlier runs, by request. */
export type CarriedEvidence = Map<string, LoadedEvidence>;

const MAX_CARRIED = 24; // some hundred megabytes, if they are large

/** Loads each model once for a run, and not at all while its sources are those of an earlier one. */
export class EvidenceStore {
  readonly #exporter: MetrovaExporter;
  readonly #carried: CarriedEvidence;
  readonly #limits: EngineLimits;
  /**
   * Holds promises and not results, so requests made at the same time share one load. A load that
   * failed stays failed for as long as the store is used.
   */
  readonly #loads = new Map<string, Promise<LoadedEvidence>>();

  constructor(exporter: MetrovaExporter, carried: CarriedEvidence, limits: EngineLimits) {
    this.#exporter = exporter;
    this.#carried = carried;
    this.#limits = limits;
  }

  load(request: ExportRequest): Promise<LoadedEvidence> {
    // The content of the request is the key, so separate but equal request objects meet in one
    // load.
    const key = canonicalJson(request as unknown as JsonObject);
    return this.#loads.getOrInsertComputed(key, () => this.#load(key, request));
  }

  /** Lets go of what is too old to be of use again. */
  close(): void {
    // A Map is walked in insertion order, oldest first, and may lose entries meanwhile. Of 26
    // entries the first two go. Evidence loaded through this store can be among them, so nothing
    // may still be measuring when this is called.
    for (const [key, { evidence }] of this.#carried) {
      if (this.#carried.size <= MAX_CARRIED) break;
      this.#carried.delete(key);
      evidence.dispose();
    }
  }

  async #load(key: string, request: ExportRequest): Promise<LoadedEvidence> {
    const known = this.#carried.get(key);
    // Taken out at once and put back only when it proves current. That moves it to the end as the
    // newest, and no disposed evidence stays in the map if the export fails.
    this.#carried.delete(key);
    if (known) {
      // A revision that can't be told counts as changed, and so does evidence that came without a
      // list of sources: both are exported anew.
      const current = await this.#exporter.revision(request).catch(() => undefined);
      if (isSameSources(known.consumedSources, current)) {
        this.#carried.set(key, known); // as the newest
        return known;
      }
      known.evidence.dispose();
    }
    const artifact = await this.#exporter.export(request);
    if (!artifact.success) throw new MetrovaError(artifact.diagnostics);
    const { consumedSources, sourceRevision } = artifact;
    const evidence = await readEvidence(request, artifact, this.#limits);
    const loaded = { evidence, consumedSources, sourceRevision };
    // Reached only after the bytes were read successfully, so a model that can't be measured is
    // not carried on.
    this.#carried.set(key, loaded);
    return loaded;
  }
}

async function readEvidence(
  { file, format }: ExportRequest,
  { bytes, accuracy, bounds }: ExportArtifact,
  limits: EngineLimits,
): Promise<Evidence> {
  // Comes before any parsing, which would be the costly part. A file of exactly the limit still
  // passes.
  if (bytes.length > limits.maxSubjectBytes) {
    throw tooLarge(file, 'bytes', bytes.length, limits.maxSubjectBytes);
  }
  // Exact models end here: the limits on triangles and vertices, the accuracy and the bounds
  // concern meshes alone.
  if (format === 'step') {
    const evidence = await readStepEvidence(bytes).catch((error: unknown) => {
      throw unreadable(file, messageOf(error));
    });
    if (!evidence || evidence.faces === 0) throw unreadable(file, 'It holds no shape.');
    return evidence;
  }
  const chunks = readGlbChunks(bytes);
  const triangles = chunks && trianglesOf(chunks);
  if (!triangles) throw unreadable(file, 'Its triangles can’t be read.');
  // Three corner indices make a triangle and three coordinates a vertex, so 36 corners are 12
  // triangles.
  const [count, vertices] = [triangles.corners.length / 3, triangles.points.length / 3];
  if (count === 0) throw unreadable(file, 'It has no surface, only lines or nothing at all.');
  if (count > limits.maxTriangles) throw tooLarge(file, 'triangles', count, limits.maxTriangles);
  if (vertices > limits.maxVertices) throw tooLarge(file, 'vertices', vertices, limits.maxVertices);
  return new MeshEvidence(triangles, accuracy, bounds);
}

function unreadable(file: string, reason: string): MetrovaError {
  const message = `${file} gave a model that can’t be measured. ${reason}`;
  return new MetrovaError([{ code: metrovaCodes.modelFailed, severity: 'error', message }]);
}

/**
 * The unit also forms the name of the limit in the details: "triangles" gives "max-triangles".
 */
function tooLarge(file: string, unit: string, required: number, limit: number): MetrovaError {
  const diagnostic: MetrovaDiagnostic = {
    code: metrovaCodes.admissionLimit,
    severity: 'error',
    message: `${file} has ${required} ${unit}, more than the ${limit} that can be measured.`,
    details: { name: `max-${unit}`, unit, limit, required, source: 'engine' },
  };
  return new MetrovaError([diagnostic]);
}
