import { isPlainRecord } from '@zorlen/core';
import type { NamedFile } from '../backend/contract.ts';
import { unpack } from './packages.ts';
import { scanXml } from './xml-scanner.ts';

/** What print programs keep in a 3MF package beside its model. */
export interface PrintProject {
  /** The parts of objects, by the ids that these have in the first model file. */
  readonly objects: ReadonlyMap<string, readonly ProjectPart[]>;
  /** Only those that hold something. */
  readonly plates: readonly Plate[];
}

export interface ProjectPart {
  readonly name: string;
  /** The object that is the part, where it isn't made of some triangles of a common mesh. */
  readonly objectId: string | undefined;
  /** The part's triangles in the mesh of its object. */
  readonly triangles: { readonly first: number; readonly last: number } | undefined;
  /** Other parts only say where settings change, or what is to be cut away. */
  readonly use: 'print' | 'cut' | 'settings';
  /** That of its filament, as "#RRGGBB". */
  readonly color: string | undefined;
}

export interface Plate {
  readonly id: string;
  readonly name: string;
  readonly copies: readonly PlatedCopy[];
}

/** One of the places that the model file has for an object, counted from 0. */
export interface PlatedCopy {
  readonly objectId: string;
  readonly copy: number;
}

type Files = Readonly<Record<string, Uint8Array>>;

const decoder = new TextDecoder();
const structureFiles = ['Metadata/model_settings.config', 'Metadata/Slic3r_PE_model.config'];
const jsonSettings = 'Metadata/project_settings.config';
const textSettings = 'Metadata/Slic3r_PE.config';
const projectFiles = new Set([...structureFiles, jsonSettings, textSettings]);

export function isProjectFile(path: string): boolean {
  return projectFiles.has(path);
}

/** Reads nothing else of the package. One that is damaged has none: whoever reads its model tells what is wrong. */
export function readPlates(file: NamedFile): readonly Plate[] {
  try {
    return readPrintProject(unpack(file, (path) => structureFiles.includes(path))).plates;
  } catch {
    return [];
  }
}

/** Gives an empty project for a package that no print program has written. */
export function readPrintProject(files: Files): PrintProject {
  const filaments = filamentsIn(files);
  const entries = structureFiles.flatMap((path) => (files[path] ? readEntries(files[path]) : []));
  const objects = entries
    .filter(({ kind }) => kind === 'object')
    .map(({ settings, entries: parts }) => {
      const described = parts.map((part) => describePart(part.settings, settings, filaments));
      return [settings.get('id') ?? '', described] as const;
    });
  const plates = entries
    .filter(({ kind, entries: copies }) => kind === 'plate' && copies.length > 0)
    .map(({ settings, entries: copies }, index) => ({
      id: settings.get('plater_id') ?? String(index + 1),
      name: settings.get('plater_name') ?? '',
      copies: copies.map((copy) => ({
        objectId: copy.settings.get('object_id') ?? '',
        copy: Number(copy.settings.get('instance_id') ?? 0),
      })),
    }));
  return { objects: new Map(objects), plates };
}

type Settings = ReadonlyMap<string, string>;

function describePart(
  settings: Settings,
  ofObject: Settings,
  filaments: readonly string[],
): ProjectPart {
  const first = Number(settings.get('firstid'));
  const last = Number(settings.get('lastid'));
  // 0 stands for what the object has.
  const extruder = Number(settings.get('extruder')) || Number(ofObject.get('extruder')) || 1;
  return {
    name: settings.get('name') || ofObject.get('name') || '',
    objectId: settings.get('id'),
    triangles: first <= last ? { first, last } : undefined,
    use: useOf(settings),
    color: filaments[extruder - 1],
  };
}

export function useOf(settings: Settings): ProjectPart['use'] {
  const kind = settings.get('subtype') ?? settings.get('volume_type');
  if (kind === undefined) return settings.get('modifier') === '1' ? 'settings' : 'print';
  if (/^negative/i.test(kind)) return 'cut';
  return kind === 'normal_part' || kind === 'ModelPart' ? 'print' : 'settings';
}

/** An element that has settings, as attributes or as "metadata" within it. */
interface Entry {
  readonly kind: string;
  readonly settings: Map<string, string>;
  readonly entries: Entry[];
}

const kinds = new Set(['object', 'part', 'volume', 'plate', 'model_instance']);
const attributes = ['id', 'subtype', 'firstid', 'lastid'];

function readEntries(content: Uint8Array): readonly Entry[] {
  const file: Entry = { kind: '', settings: new Map(), entries: [] };
  const open = [file];
  scanXml(content, {
    open(tag) {
      const around = open.at(-1)!;
      if (tag.name === 'metadata') {
        around.settings.set(tag.text('key') ?? '', tag.text('value') ?? '');
      }
      if (!kinds.has(tag.name)) return;
      const entry: Entry = { kind: tag.name, settings: new Map(), entries: [] };
      for (const name of attributes) {
        const value = tag.text(name);
        if (value !== undefined) entry.settings.set(name, value);
      }
      around.entries.push(entry);
      open.push(entry);
    },
    close(name) {
      if (kinds.has(name) && open.length > 1) open.pop();
    },
  });
  return file.entries;
}

function filamentsIn(files: Files): readonly string[] {
  const json = files[jsonSettings];
  if (json) return filamentsInJson(decoder.decode(json));
  const text = decoder.decode(files[textSettings]);
  const listOf = (key: string) =>
    new RegExp(`^; ${key} = (.*)$`, 'm').exec(text)?.[1]?.trim().split(';') ?? [];
  const chosen = listOf('extruder_colour'); // instead of that of the filament
  return listOf('filament_colour').map((color, index) =>
    chosen[index]?.startsWith('#') ? chosen[index] : color,
  );
}

/** Settings that are damaged cost the colours, and not the model. */
function filamentsInJson(text: string): readonly string[] {
  try {
    const settings: unknown = JSON.parse(text);
    const colors = isPlainRecord(settings) ? settings['filament_colour'] : undefined;
    return Array.isArray(colors) ? colors.map(String) : [];
  } catch {
    return [];
  }
}
