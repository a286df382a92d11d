// What a print can be asked for without knowing what is installed.

/** The quality presets that every slicer here has, by the height of their layers in millimetres. */
export const presetLayerHeights: Readonly<Record<string, number>> = {
  'extra-fine': 0.08,
  fine: 0.12,
  optimal: 0.16,
  standard: 0.2,
  draft: 0.24,
  'extra-draft': 0.28,
};

export interface BambuPlate {
  readonly id: string;
  /** The name that Bambu Studio gives the plate, in its settings and in the programs that it writes. */
  readonly name: string;
}

export const bambuPlates: readonly BambuPlate[] = [
  { id: 'textured-pei', name: 'Textured PEI Plate' },
  { id: 'high-temp', name: 'High Temp Plate' },
  { id: 'cool', name: 'Cool Plate' },
  { id: 'engineering', name: 'Engineering Plate' },
  { id: 'supertack', name: 'Supertack Plate' },
];

/** What the refusals advise that a print with one filament wouldn't get. */
export const fewerColorsAdvice = 'Print fewer colours';

/** Where a printer's short name isn't a part of its long one. */
const longNames: Readonly<Record<string, string>> = { x1c: 'x1carbon' };

/** Whether "X1C" is the "Bambu Lab X1 Carbon". */
export function matchesPrinterModel(model: string, printerModel: string): boolean {
  const [short, long] = [model, printerModel].map((name) =>
    name
      .toLowerCase()
      .replace(/^bambu\s*lab/, '')
      .replace(/[^a-z0-9]/g, ''),
  );
  return short === long || longNames[short!] === long;
}
