import { WebIO, type Document } from '@gltf-transform/core';
import {
  cadMaterialDefaults,
  createLineMaterial,
  detectEdges,
  LINES,
  normalizeGltfGeometryNames,
  readGlbJson,
  TRIANGLES,
  writeGlbJson,
} from '@zorlen/gltf';
import type { MeshExportOptions } from '@zorlen/runtime';
import type { Manifold } from 'manifold-3d';
import type { BaseGLTFNode, GLTFMaterial, GLTFNode } from 'manifold-3d/lib/gltf-node';
import type { ManifoldLibrary } from './library.ts';
import { measureDocument, type MeasuredGlb } from './measure.ts';

/** Names that only the library made up are no names. */
const nameOptions = {
  format: 'glb',
  rewriteLegacyGeneratedShapeNames: true,
  materialNamePolicy: 'clear-generated',
  materialNameSource: 'external-generated',
  sceneNamePolicy: 'clear-generated',
  sceneNameSource: 'external-generated',
} as const;

/** Writes what a model returned: solids, cross-sections and scene nodes, also in lists. Nothing gives no bytes. */
export async function createGlbFromManifoldOutput(
  output: unknown,
  library: ManifoldLibrary,
): Promise<MeasuredGlb> {
  if (output === undefined || output === null || (Array.isArray(output) && output.length === 0)) {
    return { glb: new Uint8Array(), triangles: 0, vertices: 0, diagonal: NaN };
  }
  const nodes = await toNodes(output, library);
  addMaterials(nodes, library);
  if (!library.debugView.isOn) addNormals(nodes, library);
  const document = await library.sceneBuilder.GLTFNodesToGLTFDoc([...nodes]);
  addPlanarNormals(document);
  clearGeneratedNames(document);

  const io = library.gltfIo.setupIO(new WebIO());
  const glb = normalizeGltfGeometryNames(await io.writeBinary(document), nameOptions);
  return { glb, ...measureDocument(await io.readBinary(glb)) };
}

async function toNodes(
  output: unknown,
  { nodes }: ManifoldLibrary,
): Promise<readonly BaseGLTFNode[]> {
  const list: BaseGLTFNode[] = [];
  try {
    // The items go one by one: of a list, the library leaves all failures but the first to whoever hears of them, and nobody does.
    for (const item of [output].flat(Infinity)) {
      list.push(...(await nodes.anyToGLTFNodeList(item as Manifold)));
    }
  } catch (cause) {
    throw new TypeError(
      'The model must return solids, cross-sections or scene nodes, or a list of them.',
      { cause },
    );
  }
  if (list.length === 0) throw new Error('No geometry was returned from the Manifold model.');
  for (const node of list) if (node instanceof nodes.GLTFNode) refuseBrokenSolid(node);
  return list;
}

/** The library goes on with a solid that it couldn't build, and shows nothing in its place. */
function refuseBrokenSolid({ name = 'A solid', manifold }: GLTFNode): void {
  const status = manifold?.status() ?? 'NoError';
  if (status !== 'NoError') throw new Error(`${name} can't be built: ${status}.`);
}

const defaultMaterial: GLTFMaterial = {
  baseColorFactor: cadMaterialDefaults.baseColorFactor.slice(0, 3) as [number, number, number],
  metallic: cadMaterialDefaults.metalnessFactor,
  roughness: cadMaterialDefaults.roughnessFactor,
};

/** Gives what has no material the look that models of all kernels have. The library's own is yellow metal. */
function addMaterials(
  nodes: readonly BaseGLTFNode[],
  { nodes: { GLTFNode, CrossSectionGLTFNode }, materials }: ManifoldLibrary,
): void {
  for (const node of nodes) {
    if (!(node instanceof GLTFNode) && !(node instanceof CrossSectionGLTFNode)) continue;
    const material = materials.getBackupMaterial(node);
    node.material = Object.keys(material).length === 0 ? defaultMaterial : material;
  }
}

/** A chamfer of 45 degrees shall look flat, and a circle of 12 sides round. */
const MIN_SHARP_DEGREES = 40;

/**
 * Gives solids normals, which the library writes where a material asks for them. A solid without materials of its own
 * becomes one primitive: the library would write one for each solid that it was cut or joined from.
 */
function addNormals(
  nodes: readonly BaseGLTFNode[],
  { nodes: { GLTFNode }, materials, animation }: ManifoldLibrary,
): void {
  const shadedMaterials = new Map<GLTFMaterial, GLTFMaterial>();
  const shade = (material: GLTFMaterial) =>
    shadedMaterials.getOrInsertComputed(material, () => ({ ...material, attributes: ['NORMAL'] }));

  const solids = new Map<Manifold, Manifold>(); // a solid in many places is written once
  const withNormals = (solid: Manifold) => {
    const ids = Array.from(new Set(solid.getMesh().runOriginalID));
    const ownMaterials = ids.flatMap((id) => {
      const material = materials.getMaterialByID(id);
      return material ? [{ id, material }] : [];
    });
    for (const { id, material } of ownMaterials) materials.setMaterialByID(id, shade(material));
    const source = ownMaterials.length > 0 ? solid : solid.asOriginal();
    return source.calculateNormals(0, MIN_SHARP_DEGREES);
  };

  for (const node of nodes) {
    if (!(node instanceof GLTFNode) || !node.manifold || !node.material) continue;
    // Values that the model gave to vertices, and shapes that it animates, belong to the solid as it is.
    if (node.manifold.numProp() > 0 || animation.getMorph(node.manifold)) continue;
    node.material = shade(node.material);
    node.manifold = solids.getOrInsertComputed(node.manifold, withNormals);
  }
}

/** Cross-sections lie in the ground plane, and the library gives them no normals. */
function addPlanarNormals(document: Document): void {
  for (const mesh of document.getRoot().listMeshes()) {
    for (const primitive of mesh.listPrimitives()) {
      const positions = primitive.getAttribute('POSITION');
      const places = positions?.getArray();
      if (!positions || !places || primitive.getMode() !== TRIANGLES) continue;
      if (primitive.getAttribute('NORMAL') || !isFlat(places)) continue;
      const normals = new Float32Array(places.length).map((_, index) => (index % 3 === 2 ? 1 : 0));
      const accessor = document.createAccessor().setType('VEC3').setArray(normals);
      primitive.setAttribute('NORMAL', accessor.setBuffer(positions.getBuffer()));
    }
  }
}

/**
 * The node that the library puts around the whole model is no part of it. And it numbers cross-sections through all
 * models, so the same one had another name after each edit.
 */
function clearGeneratedNames(document: Document): void {
  document.getRoot().listScenes()[0]?.listChildren()[0]?.setName('');
  for (const node of document.getRoot().listNodes()) {
    if (/^CrossSection_\d+$/.test(node.getName())) node.setName('');
  }
}

function isFlat(places: ArrayLike<number>): boolean {
  for (let index = 2; index < places.length; index += 3) if (places[index] !== 0) return false;
  return true;
}

/**
 * Adds the edges of all meshes as lines, in nodes of their own: the library's extension for closed meshes takes all that
 * is in a mesh for its surface.
 */
export async function drawEdges(
  glb: Uint8Array,
  { gltfIo }: Pick<ManifoldLibrary, 'gltfIo'>,
): Promise<Uint8Array> {
  const io = gltfIo.setupIO(new WebIO());
  const document = await io.readBinary(glb);
  const root = document.getRoot();
  const material = document.createMaterial(edgeMaterial);
  const drawings = new Map(root.listMeshes().map((mesh) => [mesh, document.createMesh()]));
  for (const [mesh, drawing] of drawings) {
    for (const primitive of mesh.listPrimitives()) {
      const accessor = primitive.getAttribute('POSITION');
      const positions = accessor?.getArray();
      if (!positions || primitive.getMode() !== TRIANGLES) continue;
      const indices = primitive.getIndices()?.getArray() ?? undefined;
      const lines = detectEdges(positions, indices).positions;
      if (lines.length === 0) continue;
      const ends = document.createAccessor().setType('VEC3').setArray(lines);
      const edges = document.createPrimitive().setMode(LINES).setMaterial(material);
      drawing.addPrimitive(edges.setAttribute('POSITION', ends.setBuffer(accessor!.getBuffer())));
    }
  }
  for (const node of root.listNodes()) {
    const drawing = drawings.get(node.getMesh()!);
    if (drawing?.listPrimitives().length) node.addChild(document.createNode().setMesh(drawing));
  }
  for (const drawing of drawings.values()) {
    if (drawing.listPrimitives().length === 0) drawing.dispose();
  }
  const drawn = await io.writeBinary(document);
  const json = readGlbJson(drawn);
  const materials = json.materials?.map((one) =>
    one.name === edgeMaterial ? createLineMaterial() : one,
  );
  const extensionsUsed = [...(json.extensionsUsed ?? []), 'KHR_materials_unlit'];
  return writeGlbJson(drawn, { ...json, ...(materials && { materials }), extensionsUsed });
}

/** Only until the material is written. */
const edgeMaterial = 'qiv:edges';

const yUp = [-Math.SQRT1_2, 0, 0, Math.SQRT1_2];

/**
 * Brings the model into the axes and the unit that an export asks for. The library holds all of it, Z up and in
 * millimetres, in one node that turns and scales it, so that its extension for closed meshes stays true.
 */
export function orientManifoldGlb(
  glb: Uint8Array,
  { coordinateSystem, unit }: Pick<MeshExportOptions, 'coordinateSystem' | 'unit'>,
): Uint8Array {
  const json = readGlbJson(glb);
  const wrapper = json.nodes![json.scenes![0]!.nodes![0]!]!;
  const scale = unit.length === 'millimeter' ? 1 : 0.001;
  wrapper.scale = [scale, scale, scale];
  wrapper.rotation = coordinateSystem === 'z-up' ? [0, 0, 0, 1] : yUp;
  return writeGlbJson(glb, json);
}
