import type { JsonObject } from '@zorlen/core';
import type {
  CapabilitiesManifest,
  RuntimeContentRequest,
  SchemaWithDefaults,
} from '@zorlen/runtime';
import type { DocumentEvents } from '@zorlen/runtime/client';

export type BuiltModel = Extract<DocumentEvents['evaluated'], { readonly success: true }>;

/** One way to look at a model: its solids, or one of its drawings. */
export interface Picture {
  readonly title: string;
  readonly kind: 'solids' | 'drawing';
  readonly view: string;
  readonly instance?: string;
  /** Whether the picture can be drawn for a dark window too. */
  readonly hasThemes: boolean;
}

export type PictureChoice = Pick<Picture, 'view' | 'instance'>;

export function isSamePicture(one: PictureChoice, other: PictureChoice | undefined): boolean {
  return one.view === other?.view && one.instance === other.instance;
}

/** A view that could have several drawings, and has none, is left out. */
export function picturesOf({ views }: BuiltModel): Picture[] {
  return views.flatMap(({ id: view, title, mimeType, instances, options }) => {
    const kind = mimeType === 'image/svg+xml' ? 'drawing' : 'solids';
    const hasThemes = options?.defaults['theme'] !== undefined;
    const shared = { kind, view, hasThemes } as const;
    if (!instances) return [{ title, ...shared }];
    return instances.map(({ id: instance, title }) => ({ title, instance, ...shared }));
  });
}

/** A file format that a model can be exported as. */
export interface Format {
  readonly title: string;
  /** The name that the kernel host has for the format. */
  readonly target: string;
  readonly extension: string;
  /** Whether the format is among those that people look for first. */
  readonly isCommon: boolean;
  /** What the format is for, when it is of no use for others. */
  readonly onlyFor: 'solids' | 'flat models' | undefined;
  /** Options that make the format what it is. */
  readonly options?: JsonObject;
  /** All options of the export, if it has any. */
  readonly choices: SchemaWithDefaults | undefined;
}

/** What an export needs to know. */
export interface ExportChoice extends Pick<Format, 'target' | 'options'> {
  readonly content?: RuntimeContentRequest;
}

/** The common formats in the order in which people look for them. */
const commonFormats = [
  'stl',
  '3mf',
  'step',
  'svg',
  'dxf',
  'obj',
  'ply',
  'gltf',
  'glb',
  'gcode.3mf',
  'gcode',
];

const printPrograms = ['gcode.3mf', 'gcode'];

/** What goes to printers. */
const solidFormats = ['stl', '3mf', ...printPrograms];

/** What laser cutters and their like take. */
const flatFormats = ['svg', 'dxf'];

const titles: Readonly<Record<string, string>> = {
  gltf: 'glTF',
  webp: 'WebP',
  'gcode.3mf': 'Print program (.gcode.3mf)',
  gcode: 'Print program (.gcode)',
};

/** What the model's kernel writes itself, and what can be made of that, the common formats first. */
export function formatsOf(
  { exports, kernelId }: BuiltModel,
  { routes }: CapabilitiesManifest,
): Format[] {
  const written = exports.map(({ extension }) => extension);
  const converted = new Map<string, SchemaWithDefaults | undefined>();
  for (const { kernelId: by, sourceFormat = '', targetFormat, exportOptions } of routes) {
    if (by !== kernelId || !written.includes(sourceFormat)) continue;
    if (written.includes(targetFormat) || converted.has(targetFormat)) continue; // the host takes the first route, too
    converted.set(targetFormat, exportOptions);
  }
  const formats = [
    ...exports.map(({ id, title, extension, options }) => ({
      title,
      target: id,
      extension,
      choices: options,
    })),
    ...Array.from(converted, ([extension, choices]) => ({
      title: titles[extension] ?? extension.toUpperCase(),
      target: extension,
      extension,
      choices,
      // Bambu Studio's programs are an entry of their own.
      ...(printPrograms.includes(extension) && { options: { engine: 'reference' } }),
    })),
  ];
  const rankOf = ({ extension }: { extension: string }) => {
    const rank = commonFormats.indexOf(extension);
    return rank === -1 ? commonFormats.length : rank;
  };
  const sorted = formats
    .toSorted((a, b) => rankOf(a) - rankOf(b))
    .map((format): Format => ({
      ...format,
      isCommon: commonFormats.includes(format.extension),
      onlyFor: purposeOf(format.extension),
    }));
  const byBambuStudio: Format = {
    title: 'Print program by Bambu Studio',
    target: 'gcode.3mf',
    extension: 'gcode.3mf',
    isCommon: false,
    onlyFor: 'solids',
    options: { engine: 'bambu-studio' },
    choices: undefined, // its profiles decide
  };
  const isSliced = sorted.some(({ target }) => target === byBambuStudio.target);
  return isSliced ? [...sorted, byBambuStudio] : sorted;
}

/** The formats that are of use for a model without thickness, or for one that has it. */
export function formatsFor(formats: readonly Format[], isFlat: boolean): Format[] {
  return formats.filter(({ onlyFor }) => onlyFor !== (isFlat ? 'solids' : 'flat models'));
}

function purposeOf(extension: string): Format['onlyFor'] {
  if (solidFormats.includes(extension)) return 'solids';
  return flatFormats.includes(extension) ? 'flat models' : undefined;
}
