import type { KernelIssue } from '@zorlen/types';
import {
  defaultThickness,
  elementsOf,
  isPoint,
  numberAt,
  textAt,
  type CircuitElement,
  type CircuitJson,
  type Point,
} from '../circuit-json.ts';
import { polesOf, type Poles } from '../cathodes.ts';
import { kernelId } from '../identity.ts';
import { bodyHeightOf, isUnlike } from './body-heights.ts';
import { genericBodyOf, genericBodyUrlOf, isSolderJumper, turned } from './generic-bodies.ts';
import { hostFetch } from './host-fetch.ts';
import type { KicadPackEntry } from './kicad-catalog.ts';
import { loadKicadPack, loadPackFootprint, modelUrlOf } from './kicad-pack.ts';
import {
  howToGetParts,
  isOnlinePartUrl,
  nameOfReference,
  nameOfStepUrl,
} from './part-addresses.ts';

/** Where the board's converter looks for a part's model. */
const modelFields = [
  'model_glb_url',
  'model_gltf_url',
  'model_obj_url',
  'model_stl_url',
  'model_step_url',
  'model_wrl_url',
  'model_jscad',
  'footprinter_string',
  'size',
];

export interface PartOptions {
  /** Whether parts may be fetched. */
  readonly online: boolean;
  /** Fails for a part whose own model can't be had or read. */
  loadModel(part: CircuitElement): Promise<unknown>;
}

export interface PreparedParts {
  readonly circuitJson: CircuitJson;
  /** A warning for each part that has another body than the circuit wants. */
  readonly issues: readonly KernelIssue[];
}

/**
 * Gives each part of the board a model that needs no network: KiCad's own, where the pack has it, else a box. Parts
 * keep a model that the circuit itself names, if it can be shown.
 */
export async function withPackModels(
  circuitJson: CircuitJson,
  options: PartOptions,
): Promise<PreparedParts> {
  const components = new Map(
    elementsOf(circuitJson, 'pcb_component').map((one) => [one['pcb_component_id'], one]),
  );
  const sources = new Map(
    elementsOf(circuitJson, 'source_component').map((one) => [one['source_component_id'], one]),
  );
  const poles = polesOf(circuitJson);
  const issues: KernelIssue[] = [];
  const guessed = new Set<CircuitElement>();
  const prepared = await Promise.all(
    circuitJson.map(async (element) => {
      if (element.type !== 'cad_component') return [element];
      const component = components.get(element['pcb_component_id']);
      const source = sources.get(element['source_component_id']);
      let part = element;
      if (hasOwnModel(element)) {
        if (await canBeShown(element, options)) return [element];
        issues.push(otherBodyIssue(element, textAt(source, 'name'), options));
        part = withoutOwnModel(element, { circuitJson, component });
      }
      const placed = await placeModel(part, {
        circuitJson,
        component,
        source,
        poles: poles.get(element['pcb_component_id']),
      });
      if (!placed) return [];
      if (placed.isGuess) guessed.add(element);
      const others = Object.entries(part).filter(([field]) => !modelFields.includes(field));
      return [{ ...Object.fromEntries(others), ...placed.fields } as CircuitElement];
    }),
  );
  const names = circuitJson
    .filter((element) => guessed.has(element))
    .map((part) => textAt(sources.get(part['source_component_id']), 'name') ?? 'unnamed part');
  if (names.length > 0) issues.push(guessedHeightsIssue(names));
  return { circuitJson: prepared.flat(), issues };
}

function guessedHeightsIssue(components: string[]): KernelIssue {
  return {
    message: `How high these parts are in 3-D is a guess: ${components.join(', ')}. Look into their data sheets before you build a case.`,
    code: 'RUNTIME',
    type: 'runtime',
    severity: 'warning',
    details: { producer: kernelId, components },
  };
}

function hasOwnModel(part: CircuitElement): boolean {
  const fields = modelFields.filter(
    (field) => part[field] !== undefined && field.startsWith('model_'),
  );
  const kicadName = nameOfStepUrl(textAt(part, 'model_step_url') ?? '');
  return fields.length > 0 && (kicadName === undefined || !loadKicadPack().entry(kicadName));
}

async function canBeShown(
  part: CircuitElement,
  { online, loadModel }: PartOptions,
): Promise<boolean> {
  const url = modelAddressOf(part);
  const isWithinReach = url === undefined || isPortable(url) || (online && isOnlinePartUrl(url));
  if (!isWithinReach) return false;
  return loadModel(part).then(
    () => true,
    () => false,
  );
}

/** Whether the address needs no network: that of a file in the project is its content. */
function isPortable(url: string): boolean {
  return /^(?:data|qiv-models):/.test(url);
}

function modelAddressOf(part: CircuitElement): string | undefined {
  const field = modelFields.find((name) => name.endsWith('_url') && textAt(part, name));
  return field === undefined ? undefined : textAt(part, field);
}

function otherBodyIssue(
  part: CircuitElement,
  name = 'A part',
  { online }: PartOptions,
): KernelIssue {
  const url = modelAddressOf(part)?.replace(/[?&]cachebust_origin=.*$/, ''); // the compiler's addition
  const model =
    url === undefined || isPortable(url)
      ? "its model can't be read"
      : `Qiv can't get its model from ${url}`;
  const wayOut = url !== undefined && !online && isOnlinePartUrl(url) ? ` ${howToGetParts}` : '';
  return {
    message: `${name} is shown by another body: ${model}.${wayOut}`,
    code: 'RUNTIME',
    type: 'runtime',
    severity: 'warning',
    details: { producer: kernelId, elementType: part.type },
  };
}

/** The part as it lies on the board, without what its own model needed to fit there. */
function withoutOwnModel(
  { type, cad_component_id, pcb_component_id, source_component_id, ...part }: CircuitElement,
  { circuitJson, component }: Pick<PlacedPart, 'circuitJson' | 'component'>,
): CircuitElement {
  const [board] = elementsOf(circuitJson, 'pcb_board');
  const height = (numberAt(board, 'thickness') ?? defaultThickness) / 2;
  const turn = numberAt(component, 'rotation') ?? 0;
  const isTurned = isBelow(component);
  return {
    type,
    cad_component_id,
    pcb_component_id,
    source_component_id,
    footprinter_string: part['footprinter_string'],
    position: { ...originOf(component), z: isTurned ? -height : height },
    rotation: { x: 0, y: isTurned ? 180 : 0, z: isTurned ? -turn : turn },
  };
}

interface PlacedPart {
  readonly circuitJson: CircuitJson;
  readonly component: CircuitElement | undefined;
  readonly source: CircuitElement | undefined;
  /** The ends of a diode or an LED. */
  readonly poles: Poles | undefined;
}

interface PlacedModel {
  /** The fields of the part that tell its model and where that lies. */
  readonly fields: Readonly<Record<string, unknown>>;
  /** Whether the part can be much higher or lower. */
  readonly isGuess: boolean;
}

/** Gives nothing for a part without a body. */
async function placeModel(
  part: CircuitElement,
  { circuitJson, component, source, poles }: PlacedPart,
): Promise<PlacedModel | undefined> {
  const pack = loadKicadPack();
  const ftype = textAt(source, 'ftype');
  const origin = { model_origin_position: { x: 0, y: 0, z: 0 } };

  const footprinter = textAt(part, 'footprinter_string');
  if (isSolderJumper(footprinter)) return undefined;
  const kicadName =
    nameOfStepUrl(textAt(part, 'model_step_url') ?? '') ?? nameOfReference(footprinter ?? '');
  const ownEntry = kicadName === undefined ? undefined : pack.entry(kicadName);
  const heightOf = (hasModel: boolean) =>
    bodyHeightOf(kicadName ? `kicad:${kicadName}` : (footprinter ?? ''), source, { hasModel });
  if (ownEntry?.model) {
    const { isGuess } = heightOf(true);
    return { fields: { model_glb_url: modelUrlOf(ownEntry), ...origin }, isGuess };
  }

  const entry = footprinter === undefined ? undefined : pack.forFootprinter(footprinter, ftype);
  if (entry?.model && component && !isUnlike(entry.name, footprinter ?? '', source)) {
    const isDiode = ftype === 'simple_diode' || ftype === 'simple_led';
    const fit = await fitToPads(entry, circuitJson, component, isDiode ? poles : undefined);
    if (fit) {
      const place = movedBy(part, component, fit);
      const fields = { model_glb_url: modelUrlOf(entry), ...origin, ...place };
      return { fields, isGuess: heightOf(true).isGuess };
    }
  }

  const id = textAt(component, 'pcb_component_id');
  const body = id === undefined ? undefined : genericBodyOf(circuitJson, id, ftype);
  const center = component?.['center'];
  if (!body || !isPoint(center)) return undefined;
  // Below the board, the model's x runs the other way.
  const x = isBelow(component) ? -body.x : body.x;
  const { usual: height = body.height, isGuess } = heightOf(false);
  const fields = {
    model_glb_url: genericBodyUrlOf({ ...body, x, height }),
    ...origin,
    position: { ...(part['position'] as object), x: center.x, y: center.y },
  };
  return { fields, isGuess };
}

/** How KiCad's footprint lies in the frame of the compiler's, which has another origin or stands across. */
interface Fit {
  readonly turn: number;
  readonly offset: Point;
}

/** Millimetres between a part's pin and its pad. */
const MAX_PAD_DISTANCE = 0.7;

/**
 * Finds the quarter turn that brings the pads of both footprints together. Where several do, as with a row of pins,
 * the pins decide by their numbers.
 */
async function fitToPads(
  entry: KicadPackEntry,
  circuitJson: CircuitJson,
  component: CircuitElement,
  poles: Poles | undefined,
): Promise<Fit | undefined> {
  const kicadPads = padsOf((await loadPackFootprint(entry, hostFetch)) as CircuitJson);
  const id = component['pcb_component_id'];
  const pads = padsOf(circuitJson.filter((element) => element['pcb_component_id'] === id));
  const ownPads = pads.map(({ pin, place }) => ({
    pin: poles && pads.length === 2 ? (isAt(place, poles.cathode) ? '1' : '2') : pin, // as KiCad counts
    place: toLocal(place, component),
  }));
  // A pad below the part may be left out.
  if (ownPads.length < 2 || Math.abs(ownPads.length - kicadPads.length) > 1) return undefined;

  const fits = [0, 90, 180, 270].map((turn) => {
    const pads = kicadPads.map(({ pin, place }) => ({ pin, place: turned(place, turn) }));
    const [own, kicad] = [middleOf(ownPads), middleOf(pads)];
    const offset = { x: own.x - kicad.x, y: own.y - kicad.y };
    const distances = ownPads.map(({ pin, place }) => {
      const away = pads.map((pad) => ({
        isSamePin: pad.pin === pin,
        distance: Math.hypot(place.x - pad.place.x - offset.x, place.y - pad.place.y - offset.y),
      }));
      return {
        nearest: Math.min(...away.map(({ distance }) => distance)),
        samePin: away.find(({ isSamePin }) => isSamePin)?.distance ?? 0,
      };
    });
    return {
      turn,
      offset,
      isFitting: distances.every(({ nearest }) => nearest <= MAX_PAD_DISTANCE),
      pinDistance: distances.reduce((sum, { samePin }) => sum + samePin, 0),
    };
  });
  const fitting = fits.filter(({ isFitting }) => isFitting);
  return fitting.toSorted((a, b) => a.pinDistance - b.pinDistance)[0];
}

function isAt(place: Point, other: Point): boolean {
  return Math.hypot(place.x - other.x, place.y - other.y) < 0.01;
}

interface Pad {
  readonly pin: string | undefined;
  readonly place: Point;
}

function padsOf(elements: CircuitJson): Pad[] {
  return elements.flatMap((pad) =>
    ['pcb_smtpad', 'pcb_plated_hole'].includes(pad.type) && isPoint(pad)
      ? { pin: pinOf(pad), place: pad }
      : [],
  );
}

function pinOf({ port_hints: hints }: CircuitElement): string | undefined {
  const names = Array.isArray(hints) ? hints.map(String) : [];
  return names.map((name) => /^(?:pin)?(\d+)$/.exec(name)?.[1]).find((pin) => pin !== undefined);
}

/** The middle of the box around the pads. */
function middleOf(pads: readonly Pad[]): Point {
  const middle = (values: readonly number[]) => (Math.min(...values) + Math.max(...values)) / 2;
  return {
    x: middle(pads.map(({ place }) => place.x)),
    y: middle(pads.map(({ place }) => place.y)),
  };
}

function isBelow(component: CircuitElement | undefined): boolean {
  return component?.['layer'] === 'bottom';
}

function originOf(component: CircuitElement | undefined): Point {
  const origin = component?.['footprint_origin'];
  const center = component?.['center'];
  return isPoint(origin) ? origin : isPoint(center) ? center : { x: 0, y: 0 };
}

/** Leads from the board to the part's own frame, in which it lies unturned above the board. */
function toLocal(place: Point, component: CircuitElement): Point {
  const origin = originOf(component);
  const turn = -(numberAt(component, 'rotation') ?? 0);
  const { x, y } = turned({ x: place.x - origin.x, y: place.y - origin.y }, turn);
  return { x: isBelow(component) ? -x : x, y };
}

function movedBy(part: CircuitElement, component: CircuitElement, { turn, offset }: Fit) {
  const origin = originOf(component);
  const mirrored = { x: isBelow(component) ? -offset.x : offset.x, y: offset.y };
  const moved = turned(mirrored, numberAt(component, 'rotation') ?? 0);
  const rotation = part['rotation'] as { readonly z?: number } | undefined;
  return {
    position: {
      ...(part['position'] as object),
      x: origin.x + moved.x,
      y: origin.y + moved.y,
    },
    rotation: { x: 0, y: 0, ...rotation, z: (rotation?.z ?? 0) + turn },
  };
}
