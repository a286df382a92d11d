/*
 * Writes a 3MF, which is a zip of an XML model and two small files that describe the package. The
 * document's solid parts are split by face colour, their materials are gathered into one list, and
 * `writeObject` then adds an object for each part to a shared `TextWriter`. Ids and material
 * numbers are places in these lists, so neither may be reordered while the text is written.
 */
import type { Material } from '@gltf-transform/core';
import { formatShapeName, isClosedTriangleMesh, weld } from '@zorlen/gltf';
import { strToU8, zipSync } from 'fflate';
import { colorOf, toHex } from './colors.ts';
import type { ModelWriter } from './contract.ts';
import { withFaceMaterials } from './face-colors.ts';
import type { Part } from './parts.ts';
import { solidPartsOf } from './solid-parts.ts';
import { formatCoordinate, TextWriter } from './text-writer.ts';

const contentTypes = `<?xml version="1.0" encoding="UTF-8"?>
<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">
  <Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
  <Default Extension="model" ContentType="application/vnd.ms-package.3dmanufacturing-3dmodel+xml"/>
</Types>
`;
const relationships = `<?xml version="1.0" encoding="UTF-8"?>
<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">
  <Relationship Id="rel0" Target="/3D/3dmodel.model" Type="http://schemas.microsoft.com/3dmanufacturing/2013/01/3dmodel"/>
</Relationships>
`;

/** An object with a name for each shape, in the colours of its materials. */
export const write3mf: ModelWriter = ({ document, name, options }) => {
  const parts = withFaceMaterials(solidPartsOf(document));
  // The set compares by identity, so a material used by several surfaces is listed once. Null, for
  // surfaces without a material, gets an entry too.
  const materials = [
    ...new Set(parts.flatMap(({ surfaces }) => surfaces.map(({ material }) => material))),
  ];
  const text = new TextWriter();
  text.write(`<?xml version="1.0" encoding="UTF-8"?>
<model unit="millimeter" xml:lang="en-US" xmlns="http://schemas.microsoft.com/3dmanufacturing/core/2015/02">
  <metadata name="Title">${escapeXml(String(options['title'] ?? name))}</metadata>
  <metadata name="Application">Qiv</metadata>
  <resources>
    <basematerials id="1">
${materials.map(describeMaterial).join('')}    </basematerials>
`);
  for (const [index, part] of parts.entries()) {
    writeObject(
      text,
      { ...part, name: part.name || formatShapeName(index) },
      {
        id: index + FIRST_OBJECT_ID,
        materials,
        requireManifold: options['requireManifold'] === true,
      },
    );
  }
  // Only objects that the build names are printed. The ids are worked out as above, from the same
  // index.
  const items = parts.map((_, index) => `    <item objectid="${index + FIRST_OBJECT_ID}"/>\n`);
  text.write(`  </resources>\n  <build>\n${items.join('')}  </build>\n</model>\n`);
  const files = {
    '[Content_Types].xml': strToU8(contentTypes),
    '_rels/.rels': strToU8(relationships),
    '3D/3dmodel.model': text.toBytes(),
  };
  return [{ name: `${name}.3mf`, bytes: zipSync(files, { level: 4 }) }];
};

/**
 * The third part, at index 2, gets id 4.
 */
const FIRST_OBJECT_ID = 2; // the materials have the first id

function describeMaterial(material: Material | null, index: number): string {
  const name = escapeXml(material?.getName() || `Material ${index + 1}`);
  return `      <base name="${name}" displaycolor="${toHex(colorOf(material))}"/>\n`;
}

interface ObjectSettings {
  readonly id: number;
  /**
   * In the order of the `basematerials`, whose places the triangles refer to.
   */
  readonly materials: readonly (Material | null)[];
  readonly requireManifold: boolean;
}

function writeObject(
  text: TextWriter,
  { name, surfaces }: Part,
  { id, materials, requireManifold }: ObjectSettings,
): void {
  const meshes = surfaces.map(({ positions, triangles }) => ({ positions, indices: triangles }));
  // The check comes before anything of the object is written, and its error ends the whole export.
  // All surfaces are checked together, since one alone may be open where another closes it.
  if (requireManifold && !isClosedTriangleMesh(meshes)) {
    throw new Error(`The shape "${name}" is not manifold and oriented.`);
  }
  const [first] = surfaces;
  // The first surface's material becomes that of the whole object.
  const materialIndex = materials.indexOf(first!.material);
  text.write(`    <object id="${id}" type="model" name="${escapeXml(name)}" pid="1" pindex="${materialIndex}">
      <mesh>
        <vertices>
`);
  // Shapes are solid only where their triangles share vertices.
  const { positions, ids } = weld(surfaces.map((surface) => surface.positions));
  for (let at = 0; at < positions.length; at += 3) {
    const x = formatCoordinate(positions[at]!);
    const y = formatCoordinate(positions[at + 1]!);
    const z = formatCoordinate(positions[at + 2]!);
    text.write(`<vertex x="${x}" y="${y}" z="${z}"/>\n`);
  }
  text.write('        </vertices>\n        <triangles>\n');
  for (const [index, { triangles, material }] of surfaces.entries()) {
    const idOf = ids[index]!;
    // Only triangles that differ from the object's material name one, which keeps the file small.
    const look = material === first!.material ? '' : ` pid="1" p1="${materials.indexOf(material)}"`;
    for (let at = 0; at < triangles.length; at += 3) {
      const a = idOf[triangles[at]!]!;
      const b = idOf[triangles[at + 1]!]!;
      const c = idOf[triangles[at + 2]!]!;
      // Corners that were apart in the surface may have become one vertex by welding.
      if (a === b || b === c || c === a) continue; // the format allows none without area
      text.write(`<triangle v1="${a}" v2="${b}" v3="${c}"${look}/>\n`);
    }
  }
  text.write('        </triangles>\n      </mesh>\n    </object>\n');
}

/**
 * Works in a single pass, so the "&" of a reference it has just put in is not escaped again: "<"
 * becomes "&#60;".
 */
function escapeXml(text: string): string {
  return text.replaceAll(/[&<>"]/g, (character) => `&#${character.codePointAt(0)};`);
}
