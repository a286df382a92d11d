import { z } from 'zod';

const settingValue = z.union([z.number(), z.boolean(), z.string(), z.null()]);

/** What Bambu Studio is asked to slice for: presets by name, or hints to find them by. */
const bambuStudio = z.strictObject({
  hints: z
    .strictObject({
      model: z.string(),
      nozzleDiameter: z.number().positive().optional(),
      preset: z.string().optional(),
      plate: z.string().optional(),
      materials: z.array(
        z.strictObject({
          slot: z.int(),
          materialId: z.string().optional(),
          profileId: z.string().optional(),
        }),
      ),
    })
    .optional(),
  printer: z.string().optional(),
  process: z.string().optional(),
  filaments: z.array(z.string()).optional(),
  plate: z.string().optional(),
  /** Prints all colours of the model with one filament. */
  singleFilament: z.boolean().optional(),
  /** Values by the keys of Bambu Studio's own preset files. */
  settings: z.record(z.string(), z.union([settingValue, z.array(settingValue)])).optional(),
});

const millimetres = z.number().positive().describe('In millimetres.');
const printerSize = z.number().min(10).max(2000); // others are mistyped, or in another unit
const ofPrinter = printerSize.describe('Of the printer at hand, in millimetres.');
const celsius = 'In degrees Celsius.';

/**
 * How a model is sliced. Print planning writes these options and the slicer reads them. Lengths are
 * millimetres, temperatures degrees Celsius; without a value the quality preset or the slicer decides.
 */
export const slicerOptionsSchema = z.strictObject({
  engine: z.enum(['reference', 'bambu-studio']).default('reference'),
  bambuStudio: bambuStudio.optional(),
  plate: z.string().optional().describe('What is printed on, such as "textured-pei".'),
  preset: z.string().optional().describe('How fine it is, such as "standard" or "fine".'),

  // The reference slicer alone
  // How large the printer builds, unless buildVolume tells it. Many are of this size.
  bedWidth: ofPrinter.default(256),
  bedDepth: ofPrinter.default(256),
  buildHeight: ofPrinter.default(256),
  layerHeight: millimetres.optional(),
  lineWidth: millimetres.optional(),
  filamentDiameter: millimetres.optional(),
  wallCount: z.int().nonnegative().optional(),
  infillDensity: z
    .number()
    .min(0)
    .max(1)
    .optional()
    .describe('The share of the inside that is filled, from 0 to 1.'),
  nozzleTemperature: z.number().positive().describe(celsius).optional(),
  bedTemperature: z.number().nonnegative().describe(celsius).optional(),
  material: z
    .string()
    .optional()
    .describe('What is loaded, such as "PETG": the program states it, and printers compare.'),
  nozzleDiameter: millimetres.optional(),
  printerModel: z.string().optional().describe('The printer’s name in the program.'),
  /** What a machine itself states; print planning gives it, so that no choice makes a printer larger. */
  buildVolume: z
    .strictObject({ width: printerSize, depth: printerSize, height: printerSize })
    .optional(),
});

export type SlicerOptions = z.infer<typeof slicerOptionsSchema>;
