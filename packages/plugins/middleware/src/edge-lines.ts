/*
 * Reads an exported GLB or glTF into a document, runs edge detection on each triangle primitive
 * and writes the document back with a line primitive added for each one that has edges. The file's
 * name alone decides whether it is read at all. The document is changed in place, and its bytes
 * are written anew only if at least one edge was found.
 */
import type { Document, GLTF, Material, Primitive } from '@gltf-transform/core';
import { KHRMaterialsUnlit } from '@gltf-transform/extensions';
import {
  cadEdgeOverlayMaterialDefaults,
  detectEdges,
  embedGltfResources,
  LINES,
  TRIANGLES,
} from '@zorlen/gltf';
import { readGltfDocument, writeGltfDocument } from '@zorlen/gltf/extensions';
import type { ExportFile } from '@zorlen/runtime';

/**
 * Adds the edges of a model's triangles as lines. A glTF then holds all of its data itself. Other files, and
 * models without edges, come back as they are.
 */
export async function addEdgeLines(
  file: ExportFile,
  siblings: readonly ExportFile[],
  thresholdDegrees: number,
): Promise<ExportFile> {
  const format = /\.(glb|gltf)$/.exec(file.name)?.[1] as 'glb' | 'gltf' | undefined;
  if (!format) return file;
  const document = await readGltfDocument(
    format === 'glb' ? file.bytes : withResources(file, siblings),
  );
  if (!drawEdges(document, thresholdDegrees)) return file;
  return { ...file, bytes: await writeGltfDocument(document, format) };
}

/** The text of a glTF with the buffers and images that lie beside it. */
function withResources({ bytes }: ExportFile, siblings: readonly ExportFile[]): Uint8Array {
  const json = JSON.parse(new TextDecoder().decode(bytes)) as GLTF.IGLTF;
  // Keyed by file name, which has to match the URI in the glTF, such as "sheet.bin".
  const resources = Object.fromEntries(siblings.map((sibling) => [sibling.name, sibling.bytes]));
  return new TextEncoder().encode(JSON.stringify(embedGltfResources(json, resources)));
}

/** Tells whether there were any. */
function drawEdges(document: Document, thresholdDegrees: number): boolean {
  // Made at the first edge and then shared by all line primitives. It doubles as the result: still
  // undefined means that nothing was added.
  let material: Material | undefined;
  for (const mesh of document.getRoot().listMeshes()) {
    for (const primitive of mesh.listPrimitives()) {
      const edges = edgesOf(primitive, thresholdDegrees);
      if (edges.length === 0) continue;
      material ??= createEdgeMaterial(document);
      // The lines go into the buffer that holds the triangles' positions, so no further buffer
      // arises.
      const buffer = primitive.getAttribute('POSITION')!.getBuffer();
      const positions = document.createAccessor().setType('VEC3').setArray(edges).setBuffer(buffer);
      const lines = document.createPrimitive().setMode(LINES).setAttribute('POSITION', positions);
      mesh.addPrimitive(lines.setMaterial(material));
    }
  }
  return material !== undefined;
}

function edgesOf(primitive: Primitive, thresholdDegrees: number): Float32Array<ArrayBuffer> {
  const positions = primitive.getAttribute('POSITION')?.getArray();
  // Lines, points and positions in another number format count as having no edges, so drawEdges
  // skips them.
  if (primitive.getMode() !== TRIANGLES || !(positions instanceof Float32Array)) {
    return new Float32Array();
  }
  // Triangles without indices give null here, which becomes undefined for detectEdges.
  const indices = primitive.getIndices()?.getArray() ?? undefined;
  return detectEdges(positions, indices, thresholdDegrees).positions;
}

function createEdgeMaterial(document: Document): Material {
  const { baseColorFactor, metallicFactor, roughnessFactor, doubleSided, alphaMode } =
    cadEdgeOverlayMaterialDefaults;
  // Unlit, because the line primitives carry positions but no normals to shade by.
  return document
    .createMaterial()
    .setBaseColorFactor([...baseColorFactor])
    .setMetallicFactor(metallicFactor)
    .setRoughnessFactor(roughnessFactor)
    .setDoubleSided(doubleSided)
    .setAlphaMode(alphaMode)
    .setExtension('KHR_materials_unlit', document.createExtension(KHRMaterialsUnlit).createUnlit());
}
