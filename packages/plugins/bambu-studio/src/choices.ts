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
  /** As Bambu Studio names it, in its settings and in the programs that it writes. */
  readonly name: string;
}

export const bambuPlates: readonly BambuPlate[] = [
  { id: 'textured-pei', name: 'Textured PEI Plate' },
  { id: 'high-temp', name: 'High Temp Plate' },
  { id: 'cool', name: 'Cool Plate' },
  { id: 'engineering', name: 'Engineering Plate' },
  { id: 'supertack', name: 'Supertack Plate' },
];
