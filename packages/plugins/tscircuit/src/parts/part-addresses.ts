/** Has KiCad's footprints, as the circuit compiler takes them, and the models of their parts. */
const footprintCache = 'https://kicad-mod-cache.tscircuit.com';
const onlineParts = [footprintCache, 'https://modelcdn.tscircuit.com'];

export function footprintUrlOf(name: string): string {
  return `${footprintCache}/${name}.circuit.json`;
}

export function stepUrlOf(name: string): string {
  return `${footprintCache}/${name}.step`;
}

/** The name of the footprint whose part's model lies at this address, if it is one of the cache's. */
export function nameOfStepUrl(url: string): string | undefined {
  if (!url.startsWith(`${footprintCache}/`) || !url.endsWith('.step')) return undefined;
  return url.slice(footprintCache.length + 1, -'.step'.length);
}

/** Whether the address is on a server that has nothing but parts, so that no model can read anything else from it. */
export function isOnlinePartUrl(url: string): boolean {
  return URL.canParse(url) && onlineParts.includes(new URL(url).origin);
}

/** Told wherever a circuit lacks such a part. */
export const howToGetParts = 'Qiv gets it when it is started with QIV_CIRCUIT_PARTS=online.';

/** The name of a footprint that a circuit names as "kicad:Library/Footprint". */
export function nameOfReference(reference: string): string | undefined {
  return /^kicad:(.+)$/.exec(reference)?.[1]?.replace(':', '/');
}
