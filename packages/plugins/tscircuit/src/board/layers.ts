/*
 * Creates the materials of a board and turns flat regions into the solid layers that wear them. A
 * slab's region is extruded to its thickness, moved into glTF's axes, given flat normals and added
 * as one primitive to the node's mesh, so layers added to the same node share a mesh. Regions and
 * extruded bodies live in the geometry library's own memory and are freed here, whereas the glTF
 * objects belong to the document.
 */
import type { Document, Material, Node } from '@gltf-transform/core';
import { KHRMaterialsClearcoat, KHRMaterialsSpecular } from '@gltf-transform/extensions';
import { computeNormal, srgbToLinear, type Vector } from '@zorlen/gltf';
import { defaultFinish, finishes, type Finish } from './finishes.ts';
import { lighten, type BoardColors, type Color } from './colors.ts';
import { replace, type Region } from './shapes.ts';

export interface BoardMaterials {
  readonly core: Material;
  readonly copper: Material;
  readonly finish: Material;
  readonly mask: Sides;
  readonly maskOverCopper: Sides;
  readonly silkscreen: Sides;
}

interface Sides {
  readonly top: Material;
  readonly bottom: Material;
}

export const coreMaterialName = 'pcb-core';

const MASK_ROUGHNESS = 0.42;

export function createMaterials(
  document: Document,
  colors: BoardColors,
  { finish: finishName = defaultFinish }: { readonly finish?: Finish | undefined } = {},
): BoardMaterials {
  // Colours come in as sRGB, but glTF takes base colour factors as linear values, hence the
  // conversion. Alpha is fixed at 1.
  const create = (name: string, color: Color, roughness: number, metallic = 0) =>
    document
      .createMaterial(name)
      .setBaseColorFactor([...(color.map(srgbToLinear) as [number, number, number]), 1])
      .setRoughnessFactor(roughness)
      .setMetallicFactor(metallic);

  // Solder mask is a varnish.
  const specular = document.createExtension(KHRMaterialsSpecular).createSpecular();
  // One specular and one clearcoat object serve all four mask materials, so a change to either
  // shows on both sides, over bare core and over copper alike.
  const clearcoat = document.createExtension(KHRMaterialsClearcoat).createClearcoat();
  specular.setSpecularFactor(0.6);
  clearcoat.setClearcoatFactor(0.35).setClearcoatRoughnessFactor(0.25);
  const createMask = (name: string, color: Color) =>
    create(name, color, MASK_ROUGHNESS)
      .setExtension('KHR_materials_specular', specular)
      .setExtension('KHR_materials_clearcoat', clearcoat);

  const { maskColor, bottomMaskColor, silkColor, bottomSilkColor } = colors;
  const finish = finishes[finishName];
  return {
    core: create(coreMaterialName, [0.62, 0.52, 0.32], 0.75),
    copper: create('pcb-copper', [0.85, 0.47, 0.32], 0.35, 1),
    finish: create('pcb-finish', finish.color, finish.roughness, 1),
    mask: {
      top: createMask('pcb-mask-top', maskColor),
      bottom: createMask('pcb-mask-bottom', bottomMaskColor),
    },
    maskOverCopper: {
      top: createMask('pcb-mask-copper-top', lighten(maskColor, 0.1)),
      bottom: createMask('pcb-mask-copper-bottom', lighten(bottomMaskColor, 0.1)),
    },
    silkscreen: {
      top: create('pcb-silkscreen-top', silkColor, 0.65),
      bottom: create('pcb-silkscreen-bottom', bottomSilkColor, 0.65),
    },
  };
}

export interface Slab {
  readonly name: string;
  readonly region: Region;
  /** Millimetres above the middle of the board. */
  readonly from: number;
  readonly to: number;
  readonly material: Material;
}

/** Adds a layer of the board to the node's mesh, and frees its region. Faces are flat, so that edges stay sharp. */
export function addSlab(
  document: Document,
  node: Node,
  { name, region, from, to, material }: Slab,
): void {
  // Frees the region even if the extrusion throws or nothing comes out, so the caller must not use
  // it again after this call.
  const triangles = replace(region, () => trianglesOf(region, from, to));
  if (triangles.length === 0) return;

  const normals = new Float32Array(triangles.length);
  // Nine numbers make one triangle. Its three corners get the same normal, which works because
  // trianglesOf repeats corners instead of sharing them between faces.
  for (let corner = 0; corner < triangles.length; corner += 9) {
    const normal = computeNormal(
      vectorAt(triangles, corner),
      vectorAt(triangles, corner + 3),
      vectorAt(triangles, corner + 6),
    );
    for (const offset of [0, 3, 6]) normals.set(normal, corner + offset);
  }
  // A GLB carries a single binary buffer, so the document's first one is reused and another is
  // created just when there is none.
  const buffer = document.getRoot().listBuffers()[0] ?? document.createBuffer();
  const createAccessor = (kind: string, values: Float32Array<ArrayBuffer>) =>
    document.createAccessor(`${name}-${kind}`).setType('VEC3').setArray(values).setBuffer(buffer);
  // The first slab with triangles creates the mesh; later ones on the same node add their
  // primitives to it.
  const mesh = node.getMesh() ?? document.createMesh('pcb');
  node.setMesh(mesh);
  mesh.addPrimitive(
    document
      .createPrimitive()
      .setMaterial(material)
      .setAttribute('POSITION', createAccessor('position', triangles))
      .setAttribute('NORMAL', createAccessor('normal', normals)),
  );
}

/** The corners of the region's body one after the other, in the frame of glTF. */
function trianglesOf(region: Region, from: number, to: number): Float32Array<ArrayBuffer> {
  // A slab without area or height yields no triangles, and addSlab then leaves the node untouched.
  if (region.isEmpty() || to <= from) return new Float32Array();
  const body = region.extrude(to - from);
  const { triVerts, vertProperties, numProp } = body.getMesh();
  // Garbage collection does not reach the body's memory, so it is released as soon as the mesh
  // data has been taken out.
  body.delete();
  const triangles = new Float32Array(triVerts.length * 3);
  for (const [index, vertex] of triVerts.entries()) {
    // Each vertex takes up numProp numbers, of which the first three are its position.
    const at = vertex * numProp;
    const [x, y, z] = vectorAt(vertProperties, at);
    // Height becomes Y, and X is mirrored as Y and Z swap. Together that is a pure rotation, so
    // triangles keep their winding and normals still point outwards. With from at 0.8, the corner
    // (2, 3, 0) lands at (-2, 0.8, 3).
    triangles.set([-x, z + from, y], index * 3);
  }
  return triangles;
}

function vectorAt(values: ArrayLike<number>, at: number): Vector {
  return [values[at]!, values[at + 1]!, values[at + 2]!];
}
