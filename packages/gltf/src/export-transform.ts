import type { Document, Property } from '@gltf-transform/core';
import { isPlainRecord, type PlainRecord } from '@zorlen/core';
import { kittyCadBoundaryRepresentationExtension, zorlenTopologyExtension } from '@zorlen/types';
import type { ZorlenTopologyRoot } from './extensions/index.ts';
import { gltfFrame, modelingFrame, resolveCoordinateTransform } from './frames.ts';
import { isGlb } from './glb-chunks.ts';
import { reframeMechanism } from './reframe-mechanism.ts';
import {
  applyRotationToDocument,
  applyUniformScaleToDocument,
  placeScenes,
} from './transform-document.ts';
import type { VertexTransformOptions } from './vertex-transforms.ts';

export interface GltfExportOptions extends VertexTransformOptions {
  readonly format: 'glb' | 'gltf';
  /** Keeps the topology when all of its components are made from meshes. */
  readonly preserveMeshTopology?: boolean;
}

const toZUp = resolveCoordinateTransform({
  source: gltfFrame,
  target: { ...modelingFrame, metersPerUnit: 1 },
});
const toMillimeters = resolveCoordinateTransform({
  source: gltfFrame,
  target: { ...gltfFrame, metersPerUnit: 0.001 },
});

const NODE_KEYS = ['qivComponentId', 'qivComponentKind', 'qivComponentSelector'];
/** What has places of its own, which would stay in the old frame. */
const IN_FRAME = ['qivOutlines', 'qivCircles'];
const PRIMITIVE_KEYS = [...NODE_KEYS, 'qivSectionOwnerComponentId', 'faceGroups', 'edgeGroups'];

/**
 * Brings a GLB or glTF that is Y up and in metres into the axes, the unit and the container that an export
 * asks for. Bytes that are so already come back as they are.
 */
export async function transformGltfExportBytes(
  source: Uint8Array,
  options: GltfExportOptions,
): Promise<Uint8Array> {
  const isZUp = options.coordinateSystem === 'z-up';
  const isMillimeters = options.unit?.length === 'millimeter';
  const isTransformed = isZUp || isMillimeters;
  if (!isTransformed && isGlb(source) === (options.format === 'glb')) return source;

  const { readGltfDocument, writeGltfDocument } = await import('./extensions/index.ts');
  const document = await readGltfDocument(source);
  if (isMoving(document)) {
    const { up, forward } = isZUp ? modelingFrame : gltfFrame;
    placeScenes(document, { up, forward, metersPerUnit: isMillimeters ? 0.001 : 1 });
  } else {
    if (isZUp) applyRotationToDocument(document, toZUp.matrix, toZUp.rotation);
    if (isMillimeters) applyUniformScaleToDocument(document, toMillimeters.matrix, 1000);
  }
  if (isTransformed) {
    for (const mesh of document.getRoot().listMeshes()) {
      for (const primitive of mesh.listPrimitives()) removeExtras(primitive, IN_FRAME);
    }
    const isKept =
      options.preserveMeshTopology === true &&
      (await preserveTransformedMeshTopology(document, options));
    if (!isKept) stripTopologyMetadataForTransformedExport(document);
  }
  return writeGltfDocument(document, options.format);
}

/** What moves nodes or vertices has its own numbers, which would stay in the old frame. */
function isMoving(document: Document): boolean {
  const root = document.getRoot();
  return root.listAnimations().length > 0 || root.listSkins().length > 0;
}

/**
 * Adapts the topology to a transformed document and gives true, or gives false when it has to go: exact
 * faces and edges would no longer agree with the mesh.
 */
export async function preserveTransformedMeshTopology(
  document: Document,
  options: VertexTransformOptions,
): Promise<boolean> {
  const topology = document.getRoot().getExtension<ZorlenTopologyRoot>(zorlenTopologyExtension);
  const payload = topology?.getPayload();
  if (!topology || !payload || !hasOnlyMeshComponents(payload)) return false;
  if (payload['mechanism'] !== undefined) {
    const mechanism = await reframeMechanism(payload['mechanism'], {
      length: options.unit?.length === 'millimeter' ? 'mm' : 'm',
      matrix: options.coordinateSystem === 'z-up' ? toZUp.matrix : undefined,
    });
    topology.setPayload({ ...payload, mechanism });
  }
  removeExtension(document, kittyCadBoundaryRepresentationExtension);
  return true;
}

/** Removes what ties the document to CAD components, faces and edges. */
export function stripTopologyMetadataForTransformedExport(document: Document): void {
  removeExtension(document, kittyCadBoundaryRepresentationExtension);
  removeExtension(document, zorlenTopologyExtension);
  for (const node of document.getRoot().listNodes()) removeExtras(node, NODE_KEYS);
  for (const mesh of document.getRoot().listMeshes()) {
    for (const primitive of mesh.listPrimitives()) removeExtras(primitive, PRIMITIVE_KEYS);
  }
}

function hasOnlyMeshComponents({ components }: PlainRecord): boolean {
  return (
    Array.isArray(components) &&
    components.every(
      (component: unknown) =>
        isPlainRecord(component) &&
        isPlainRecord(component['capabilities']) &&
        component['capabilities']['hasPreciseTopology'] === false,
    )
  );
}

/** Disposing of an extension takes its properties off the root and off all nodes. */
function removeExtension(document: Document, name: string): void {
  const extensions = document.getRoot().listExtensionsUsed();
  extensions.find(({ extensionName }) => extensionName === name)?.dispose();
}

function removeExtras(property: Property, keys: readonly string[]): void {
  const kept = Object.entries(property.getExtras()).filter(([key]) => !keys.includes(key));
  property.setExtras(Object.fromEntries(kept));
}
