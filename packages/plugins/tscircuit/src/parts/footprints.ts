/*
 * Turns a circuit's reference to a KiCad footprint into circuit JSON and the address of its 3D
 * model. The local pack is asked first, and the network only if the pack lacks the footprint and
 * `online` allows it. Fetched footprints lose their notes on the way; those of the pack are passed
 * on as they are.
 */
import { isCircuitElement, type CircuitElement, type CircuitJson } from '../circuit-json.ts';
import { hostFetch } from './host-fetch.ts';
import { loadKicadPack, loadPackFootprint } from './kicad-pack.ts';
import { footprintUrlOf, howToGetParts, stepUrlOf } from './part-addresses.ts';

export interface KicadFootprint {
  readonly footprintCircuitJson: CircuitJson;
  readonly cadModel: { readonly stepUrl: string };
}

/** Finds a footprint that a circuit names as "kicad:Library/Footprint". */
export async function resolveKicadFootprint(
  reference: string,
  online: boolean,
): Promise<KicadFootprint> {
  const name = reference.replace(':', '/');
  const cadModel = { stepUrl: stepUrlOf(name) };
  const entry = loadKicadPack().entry(name);
  if (entry) {
    // Uses the `fetch` kept at import, as the global one may be replaced while a circuit is built.
    const footprint = await loadPackFootprint(entry, hostFetch);
    return {
      footprintCircuitJson: Array.isArray(footprint) ? (footprint as CircuitJson) : [],
      cadModel,
    };
  }
  if (!online) {
    throw new Error(
      `KiCad footprint "${name}" is not in Qiv's local KiCad pack; set the tscircuit kernel's parts option to 'online' to fetch it. ${howToGetParts}`,
    );
  }
  return { footprintCircuitJson: await fetchFootprint(name), cadModel };
}

async function fetchFootprint(name: string): Promise<CircuitJson> {
  const url = footprintUrlOf(name);
  const response = await fetch(url);
  if (!response.ok) {
    throw new Error(
      `Failed to load KiCad footprint "${name}" from ${url} (HTTP ${response.status}).`,
    );
  }
  // `flat` accepts a list of elements as well as a single one.
  const elements: unknown[] = [await response.json()].flat();
  return elements.filter((element) => !isNote(element)) as CircuitElement[];
}

/** Texts for the people who make footprints, which would stand on every board. */
function isNote(element: unknown): boolean {
  if (!isCircuitElement(element)) return false;
  const { type, text } = element;
  // Silkscreen text stays only if it is "REF**", KiCad's placeholder for the part's reference.
  return (
    type.startsWith('pcb_fabrication_note') || (type === 'pcb_silkscreen_text' && text !== 'REF**')
  );
}
