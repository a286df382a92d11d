import { md5Hex, type JsonObject } from '@zorlen/core';
import { strToU8, zipSync } from 'fflate';
import {
  plateMd5Member,
  plateMember,
  plateMetadataMember,
  settingsMember,
  sliceInfoMember,
} from './member-names.ts';

export interface ContainerContent {
  readonly gcode: Uint8Array;
  /** The slicer's version, as its container states it. */
  readonly clientVersion?: string;
  /** The filaments that the program uses, by their place in its settings, from 1. */
  readonly filaments: readonly UsedFilament[];
  /** What stands where: `bed_type`, `bbox_objects`, each with its `name` and its `bbox`. */
  readonly plate?: JsonObject;
  readonly settings?: JsonObject;
}

export interface UsedFilament {
  readonly id: number;
  readonly type: string;
  /** "#RRGGBB" */
  readonly color?: string;
  readonly usedMetres: number;
  readonly usedGrams: number;
}

/** A ".gcode.3mf" file with one plate, as printers take it. */
export function writeBambuContainer(content: ContainerContent): Uint8Array<ArrayBuffer> {
  const { gcode, plate = {}, settings = {} } = content;
  return zipSync(
    {
      '[Content_Types].xml': strToU8(contentTypes),
      '_rels/.rels': strToU8(relations),
      '3D/3dmodel.model': strToU8(emptyModel),
      [sliceInfoMember]: strToU8(sliceInfo(content)),
      [plateMetadataMember]: strToU8(JSON.stringify(plate)),
      [settingsMember]: strToU8(JSON.stringify(settings)),
      [plateMember]: gcode,
      [plateMd5Member]: strToU8(md5Hex(gcode).toUpperCase()),
    },
    { mtime: new Date(1980, 0, 1) }, // the same program gives the same file
  );
}

const contentTypes = `<?xml version="1.0" encoding="UTF-8"?>
<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">
 <Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
 <Default Extension="model" ContentType="application/vnd.ms-package.3dmanufacturing-3dmodel+xml"/>
 <Default Extension="gcode" ContentType="text/x.gcode"/>
</Types>
`;

const relations = `<?xml version="1.0" encoding="UTF-8"?>
<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">
 <Relationship Target="/3D/3dmodel.model" Id="rel-1" Type="http://schemas.microsoft.com/3dmanufacturing/2013/01/3dmodel"/>
</Relationships>
`;

/** The format demands a model; a sliced plate needs none. */
const emptyModel = `<?xml version="1.0" encoding="UTF-8"?>
<model unit="millimeter" xmlns="http://schemas.microsoft.com/3dmanufacturing/core/2015/02">
 <resources/>
 <build/>
</model>
`;

function sliceInfo({ clientVersion = '', filaments }: ContainerContent): string {
  const used = filaments.map(
    ({ id, type, color = '', usedMetres, usedGrams }) =>
      `    <filament id="${id}" type="${escapeXml(type)}" color="${escapeXml(color)}" ` +
      `used_m="${usedMetres.toFixed(2)}" used_g="${usedGrams.toFixed(2)}"/>\n`,
  );
  return `<?xml version="1.0" encoding="UTF-8"?>
<config>
  <header>
    <header_item key="X-BBL-Client-Type" value="slicer"/>
    <header_item key="X-BBL-Client-Version" value="${escapeXml(clientVersion)}"/>
  </header>
  <plate>
    <metadata key="index" value="1"/>
${used.join('')}  </plate>
</config>
`;
}

function escapeXml(text: string): string {
  return text.replace(/[&<>"]/g, (character) => `&#${character.codePointAt(0)};`);
}
