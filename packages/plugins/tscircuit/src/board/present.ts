/*
 * Replaces the converter's plain board with a detailed one, gives the parts fitting materials, and
 * turns and scales the result into the requested axes and unit. The order in presentBoard matters:
 * the plain slab goes first, then the materials that remain are reworked, and then the new board
 * arrives with materials that are already finished. Edge lines come last, drawn for the primitives
 * noted before the new board was built and for that board's core.
 */
import type { Document, Material, Node, Primitive, Scene } from '@gltf-transform/core';
import {
  cadEdgeOverlayMaterialDefaults,
  detectEdges,
  LINES,
  markClosedMeshesSingleSided,
  normalizeGltfGeometryNames,
  TRIANGLES,
} from '@zorlen/gltf';
import { readGltfDocument, writeGltfDocument } from '@zorlen/gltf/extensions';
import { defaultThickness, elementsOf, numberAt, type CircuitJson } from '../circuit-json.ts';
import { buildPresentationBoard } from './build-board.ts';
import type { BoardOptions, GlbConvention } from './conversion.ts';
import { coreMaterialName } from './layers.ts';
import { applyPresentationMaterial } from './part-materials.ts';

type Presentation = BoardOptions & { readonly circuitJson: CircuitJson };

/** The converter lays a board half a turn away from its own coordinates. With Z up, a quarter turn comes on top. */
const turns: Record<GlbConvention['coordinateSystem'], [number, number, number, number]> = {
  'y-up': [0, 1, 0, 0],
  'z-up': [0, Math.SQRT1_2, Math.SQRT1_2, 0],
};

/** Makes the converter's GLB presentable, and brings it into the axes and the unit that are asked for. */
export async function applyGlbConvention(
  glb: Uint8Array,
  { coordinateSystem, unit }: GlbConvention,
  presentation: Presentation,
): Promise<Uint8Array> {
  const document = await readGltfDocument(glb);
  const root = document.getRoot();
  const scene = root.getDefaultScene() ?? root.listScenes()[0];
  markClosedMeshesSingleSided(document);
  await presentBoard(document, scene, presentation);
  if (!scene) return glb;

  // A board 1.6 mm thick becomes 0.0016 in metres; for another unit the numbers stay in
  // millimetres.
  const scale = unit.length === 'meter' ? 0.001 : 1; // the converter works in millimetres
  // The wrapper carries scale and turn, so vertex data stays in the converter's frame. A corner at
  // (-2, 0.8, 3) there ends up at (2, 0.8, -3) with Y up and at (2, 3, 0.8) with Z up, before
  // scaling.
  const wrapper = document
    .createNode('tscircuit')
    .setScale([scale, scale, scale])
    .setRotation(turns[coordinateSystem]);
  for (const node of scene.listChildren()) wrapper.addChild(node);
  scene.addChild(wrapper);
  return normalizeGltfGeometryNames(await writeGltfDocument(document, 'glb'), {
    format: 'glb',
    rewriteLegacyGeneratedShapeNames: true,
    materialNamePolicy: 'clear-generated',
    materialNameSource: 'external-generated',
    sceneNamePolicy: 'clear-generated',
    sceneNameSource: 'external-generated',
  });
}

async function presentBoard(
  document: Document,
  scene: Scene | undefined,
  { circuitJson, finish, includeEdges = false }: Presentation,
): Promise<void> {
  removeSlab(scene, boardSlabTest(circuitJson));
  // This must run before the new board is built. Its materials are linear already, and here they
  // would be classified as part colours and converted a second time.
  for (const material of document.getRoot().listMaterials()) applyPresentationMaterial(material);
  // Noted now, while the document does not yet hold the new board's layers, so that these can be
  // told apart from the parts below.
  const parts = primitivesOf(document);
  const board = await buildPresentationBoard(document, circuitJson, { finish });
  if (board) scene?.addChild(board);
  if (!includeEdges) return;
  // Of the new board just the core gets edge lines; mask, copper and silkscreen go without. The
  // material's name is what identifies it.
  const core = primitivesOf(document).filter(
    (primitive) => primitive.getMaterial()?.getName() === coreMaterialName,
  );
  addFeatureEdges(document, [...parts, ...core]);
}

/** Removes the converter's plain board, and the materials that only it had. */
function removeSlab(scene: Scene | undefined, isSlab: (node: Node) => boolean): void {
  for (const node of scene?.listChildren().filter(isSlab) ?? []) {
    // Primitives and materials are collected before anything is disposed of, because a disposed
    // mesh no longer leads to them.
    const primitives = node.getMesh()?.listPrimitives() ?? [];
    const materials = new Set(primitives.map((primitive) => primitive.getMaterial()));
    node.getMesh()?.dispose();
    node.dispose();
    for (const primitive of primitives) {
      for (const accessor of primitive.listAttributes()) accessor.dispose();
      primitive.getIndices()?.dispose();
      primitive.dispose();
    }
    // Asked after the slab's primitives are gone, as they would otherwise still count as users. A
    // material shared with a part survives.
    for (const material of materials) if (material && !isInUse(material)) material.dispose();
  }
}

function isInUse(material: Material): boolean {
  // The document's root is a parent of each material as well, so having parents is not enough; one
  // of them has to be a primitive.
  return material.listParents().some((parent) => parent.propertyType === 'Primitive');
}

function primitivesOf(document: Document): Primitive[] {
  return document
    .getRoot()
    .listMeshes()
    .flatMap((mesh) => mesh.listPrimitives());
}

/** Tells the converter's slab by its size. A part as large as the board is no slab: it has a component's name. */
export function boardSlabTest(circuitJson: CircuitJson): (node: Node) => boolean {
  const boards = elementsOf(circuitJson, 'pcb_board');
  // Spreading the panel first lets the first board's thickness override the panel's own. Without a
  // board it is undefined, and the default below applies.
  const panels = elementsOf(circuitJson, 'pcb_panel').map((panel) => ({
    ...panel,
    thickness: boards[0]?.['thickness'], // as the converter has it, whatever the panel says
  }));
  const slabs = [...boards, ...panels].flatMap((board) => {
    const width = numberAt(board, 'width');
    const height = numberAt(board, 'height');
    const thickness = numberAt(board, 'thickness') ?? defaultThickness;
    // An entry without both width and height cannot be recognised by size, so it is left out of
    // the comparison.
    return width === undefined || height === undefined ? [] : { width, height, thickness };
  });
  // In the converter's frame Y points up, so thickness is compared with the second size and the
  // board's height with the third. For a board of 50 by 30 and 1.6 thick, a node of 50.2 by 1.5 by
  // 30 matches, while one 51 wide does not.
  return (node) => {
    const size = isComponent(node) ? undefined : sizeOf(node);
    return (
      size !== undefined &&
      slabs.some(
        ({ width, height, thickness }) =>
          Math.abs(size[0]! - width) < 0.5 &&
          Math.abs(size[2]! - height) < 0.5 &&
          Math.abs(size[1]! - thickness) < 0.2,
      )
    );
  };
}

function isComponent(node: Node): boolean {
  const { tscircuit } = node.getExtras() as { tscircuit?: { componentName?: unknown } };
  return typeof tscircuit?.componentName === 'string';
}

/** The size of the box around the node's mesh, in the mesh's own frame. */
function sizeOf(node: Node): number[] | undefined {
  const positions = (node.getMesh()?.listPrimitives() ?? []).flatMap(
    (primitive) => primitive.getAttribute('POSITION') ?? [],
  );
  // A node without positions has no size and so is never taken for a slab. Going on would give
  // infinite bounds.
  if (positions.length === 0) return undefined;
  const lows = positions.map((accessor) => accessor.getMin([]));
  const highs = positions.map((accessor) => accessor.getMax([]));
  // The box spans all primitives of the mesh: per axis, the highest maximum less the lowest
  // minimum.
  return [0, 1, 2].map(
    (axis) =>
      Math.max(...highs.map((high) => high[axis]!)) - Math.min(...lows.map((low) => low[axis]!)),
  );
}

const EDGE_THRESHOLD_DEGREES = 30;

function addFeatureEdges(document: Document, primitives: readonly Primitive[]): void {
  const { baseColorFactor, metallicFactor, roughnessFactor, doubleSided, alphaMode } =
    cadEdgeOverlayMaterialDefaults;
  // One material serves all edge lines in the document.
  const material = document
    .createMaterial('qiv-edge-material')
    .setBaseColorFactor([...baseColorFactor])
    .setMetallicFactor(metallicFactor)
    .setRoughnessFactor(roughnessFactor)
    .setDoubleSided(doubleSided)
    .setAlphaMode(alphaMode);
  for (const primitive of primitives) {
    const positions = primitive.getAttribute('POSITION');
    const places = positions?.getArray();
    // Leaves out primitives that are not plain triangles, and those whose positions are missing or
    // not stored as floats.
    if (primitive.getMode() !== TRIANGLES || !(places instanceof Float32Array)) continue;
    const indices = primitive.getIndices()?.getArray() ?? undefined;
    const edges = detectEdges(places, indices, EDGE_THRESHOLD_DEGREES).positions;
    if (edges.length === 0) continue;
    // Edge positions are in the primitive's own frame and go into the same mesh, so the lines
    // follow the transforms of the nodes that show it.
    const accessor = document
      .createAccessor('edge-positions')
      .setType('VEC3')
      .setArray(edges)
      .setBuffer(positions!.getBuffer());
    const lines = document
      .createPrimitive()
      .setMode(LINES)
      .setMaterial(material)
      .setAttribute('POSITION', accessor);
    // Several meshes may hold the same primitive, and each of them gets the lines. The list being
    // walked was made beforehand, so added lines are not searched for edges themselves.
    for (const mesh of document.getRoot().listMeshes()) {
      if (mesh.listPrimitives().includes(primitive)) mesh.addPrimitive(lines);
    }
  }
}
