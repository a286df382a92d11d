import { getOwn, isPlainRecord, type PlainRecord } from '@zorlen/core';
import type { ElementLibrary } from '../libraries/index.js';
import { withAllSupplyPins } from './connections.ts';
import { readableLengths } from './lengths.ts';
import { joinedKeyPins, pinsOf, potentiometerPins } from './pins.ts';
import { readableQuantities } from './quantities.ts';
import { readableRotation } from './rotations.ts';

/** The library in which the compiler looks for a footprint that the circuit has imported from a file. */
export const fileLibrary = 'file';

type Create = (type: unknown, properties: unknown, ...rest: unknown[]) => unknown;

/** An element library as circuits get it: its elements are such as the compiler takes. */
export function adaptLibrary({ default: library }: ElementLibrary): ElementLibrary {
  const adapted = { ...library };
  for (const name of ['createElement', 'jsx', 'jsxs']) {
    const create = library[name] as Create | undefined;
    if (!create) continue;
    adapted[name] = (type: unknown, properties: unknown, ...rest: unknown[]) =>
      create(
        type,
        typeof type === 'string' ? adaptProperties(type, properties) : properties,
        ...rest,
      );
  }
  return { ...adapted, default: adapted };
}

/**
 * Without a limit of their own, traces of these parts get one of a few millimetres, and if a single one can't be that
 * short, the compiler routes nothing.
 */
const longTraces: Readonly<Record<string, PlainRecord>> = {
  capacitor: { maxDecouplingTraceLength: '1m' },
  crystal: { maxTraceLength: '1m' },
};

function adaptProperties(type: string, written: unknown): unknown {
  if (!isPlainRecord(written)) return written;
  const properties = { ...written, ...readableLengths(written) };
  const { cadModel, footprint, autorouter, portHints } = properties;
  return {
    ...getOwn(longTraces, type),
    ...(typeof footprint === 'string' && pinsOf(type, footprint)),
    ...(type === 'potentiometer' && potentiometerPins(properties)),
    ...(type === 'pushbutton' && typeof footprint !== 'string' && joinedKeyPins(properties)),
    ...withAddresses(properties),
    ...withAllSupplyPins(properties),
    ...(typeof footprint === 'string' && { footprint: withHolesFor(type, footprint) }),
    ...readableQuantities(properties),
    ...readableRotation(properties),
    ...(footprint instanceof Uint8Array && { footprint: referenceToFile(footprint) }),
    // A number among them, or a text alone, would end the whole circuit.
    ...(portHints !== undefined && {
      portHints: [portHints].flat().map((hint) => (typeof hint === 'number' ? String(hint) : hint)),
    }),
    ...(isPlainRecord(cadModel) && { cadModel: withAddresses(cadModel) }),
    ...(autorouter !== undefined && { autorouter: presentAutorouter(autorouter) }),
  };
}

/** The compiler's holes for legs on both ends fit resistors. Those of a 1N4007 are thicker. */
function withHolesFor(type: string, footprint: string): string {
  return type === 'diode' && /^axial(?!.*_id)/.test(footprint)
    ? `${footprint}_id1.1mm_od2.2mm`
    : footprint;
}

/** A model file that the circuit imports comes as bytes, and the compiler wants to know where it lies. */
function withAddresses(properties: PlainRecord): PlainRecord {
  return Object.fromEntries(
    Object.entries(properties).map(([name, value]) => [
      name,
      value instanceof Uint8Array ? addressOf(value) : value,
    ]),
  );
}

/** By files, since many parts may have the same one. */
const addresses = new WeakMap<Uint8Array, string>();

function addressOf(file: Uint8Array): string {
  return addresses.getOrInsertComputed(
    file,
    () => `data:application/octet-stream;base64,${file.toBase64()}#ext=${extensionOf(file)}`,
  );
}

/** Some properties take models in any format, and tell it by the extension. */
function extensionOf(file: Uint8Array): string {
  const start = new TextDecoder('latin1').decode(file.subarray(0, 200)).trimStart();
  if (start.startsWith('glTF')) return 'glb';
  if (start.startsWith('{')) return 'gltf';
  if (start.startsWith('ISO-10303-21')) return 'step';
  if (start.startsWith('#VRML')) return 'wrl';
  return /^(?:#|v |o |g |mtllib )/m.test(start) && !start.startsWith('solid') ? 'obj' : 'stl';
}

/** Names the footprint as KiCad's file does, since the compiler shows it where it can't be loaded. */
function referenceToFile(file: Uint8Array): string {
  const start = new TextDecoder().decode(file.subarray(0, 200));
  const name = /^\s*\((?:footprint|module)\s+"?([^"\s()]+)/.exec(start)?.[1];
  return `${fileLibrary}:${name ?? 'unnamed'}`;
}

const bygoneAutorouter = /^(?:auto|sequential)[-_](?:cloud|trace)$/;

/** Routers that the compiler no longer has, and those on a server, would leave the board without copper. */
function presentAutorouter(autorouter: unknown): unknown {
  if (typeof autorouter === 'string')
    return bygoneAutorouter.test(autorouter) ? 'auto' : autorouter;
  if (!isPlainRecord(autorouter) || 'algorithmFn' in autorouter) return autorouter;
  const { preset, groupMode, local, serverUrl, serverMode, serverCacheEnabled, ...others } =
    autorouter;
  const isPresent =
    ![preset, groupMode].some((name) => bygoneAutorouter.test(String(name))) &&
    local !== false &&
    [serverUrl, serverMode, serverCacheEnabled].every((setting) => setting === undefined);
  return isPresent ? autorouter : { ...others, preset: 'auto' };
}
