import { readFile } from 'node:fs/promises';
import { withoutHyphen } from './compiler-footprints.ts';
import { kicadCatalog, type Footprinter, type KicadPackEntry } from './kicad-catalog.ts';

export interface KicadPack {
  readonly entries: readonly KicadPackEntry[];
  /** Finds an entry by the name of the library and the footprint. */
  entry(name: string): KicadPackEntry | undefined;
  /** Finds an entry by the compiler's name for a footprint of its own. */
  forFootprinter(value: string, ftype?: string): KicadPackEntry | undefined;
  ofModelUrl(url: string): KicadPackEntry | undefined;
}

let pack: KicadPack | undefined;

export function loadKicadPack(): KicadPack {
  return (pack ??= indexPack(kicadCatalog));
}

export function indexPack(entries: readonly KicadPackEntry[]): KicadPack {
  const byName = new Map(entries.map((entry) => [entry.name, entry]));
  const byFootprinter = new Map(
    entries.flatMap((entry) =>
      entry.footprinters.map((footprinter) => [footprinterKey(footprinter), entry] as const),
    ),
  );
  return {
    entries,
    entry: (name) => byName.get(name),
    forFootprinter(value, ftype) {
      for (const string of footprinterCandidates(value)) {
        const entry =
          (ftype !== undefined && byFootprinter.get(footprinterKey({ string, ftype }))) ||
          byFootprinter.get(string);
        if (entry) return entry;
      }
      return undefined;
    },
    ofModelUrl: (url) => byName.get(/^qiv-models:kicad\/(.+)\.glb$/.exec(url)?.[1] ?? ''),
  };
}

function footprinterKey({ string, ftype }: Footprinter): string {
  return ftype === undefined ? string : `${ftype}:${string}`;
}

/**
 * The names to try, from the most exact to the most general: "cap0402_nonpolarized", "soic8_p1.27mm" and
 * "diode0603_color(red)" go by what stands before their details.
 */
function footprinterCandidates(value: string): string[] {
  const parts = withoutHyphen(value).toLowerCase().split('_');
  return parts.map((_, index) => parts.slice(0, parts.length - index).join('_'));
}

export function modelUrlOf({ name }: KicadPackEntry): string {
  return `qiv-models:kicad/${name}.glb`;
}

export function loadPackModel(
  { name, model }: KicadPackEntry,
  fetch: typeof globalThis.fetch,
): Promise<Uint8Array<ArrayBuffer>> {
  if (!model) throw new TypeError(`The KiCad pack has no model of "${name}".`);
  return readAsset(model, fetch);
}

/** The footprint as parsed JSON. */
export async function loadPackFootprint(
  { footprint }: KicadPackEntry,
  fetch: typeof globalThis.fetch,
): Promise<unknown> {
  return JSON.parse(new TextDecoder().decode(await readAsset(footprint, fetch)));
}

/** Assets lie beside the program, or on a server where it is served from one. */
export async function readAsset(
  url: URL,
  fetch: typeof globalThis.fetch,
): Promise<Uint8Array<ArrayBuffer>> {
  if (url.protocol === 'file:') return readFile(url);
  const response = await fetch(url);
  if (!response.ok) {
    throw new TypeError(`KiCad pack asset ${url} answered HTTP ${response.status}.`);
  }
  return new Uint8Array(await response.arrayBuffer());
}
