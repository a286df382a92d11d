import { z } from 'zod';

/** How the exporter describes one of a format's settings. */
export interface ExportOptionDescriptor {
  /** The allowed choices. */
  readonly values?: readonly string[];
  /** "boolean" for a switch. */
  readonly kind: string;
  readonly description: string;
  /** Null stands for none. */
  readonly default: string | boolean | null;
}

const coordinateSystem: ExportOptionDescriptor = {
  values: ['z-up', 'y-up'],
  kind: 'text',
  description: 'Which axis points up. Programs around 3D printing expect Z.',
  default: 'z-up',
};

/** The formats by file extension, the best known first: clients list them so. */
export const exportFormats: Readonly<
  Record<string, Readonly<Record<string, ExportOptionDescriptor>>>
> = {
  stl: { coordinateSystem },
  '3mf': {
    requireManifold: {
      kind: 'boolean',
      description: 'Refuse shapes with open or inconsistently oriented surfaces.',
      default: false,
    },
  },
  obj: { coordinateSystem },
  ply: { coordinateSystem },
  usdz: {},
};

/** What flat models are cut from. These formats have no settings. */
export const outlineFormats: readonly string[] = ['svg', 'dxf'];

/** Makes the field of an options schema of a described setting. */
export function schemaFromDescriptor(
  name: string,
  { values, kind, description, default: described }: ExportOptionDescriptor,
  formDefault?: string | boolean | null,
): z.ZodType {
  if (!values && kind !== 'boolean') {
    throw new Error(
      `The export option ${name} is a ${kind}; only boolean and choice options can be shown.`,
    );
  }
  const field: z.ZodType = (values ? z.enum(values) : z.boolean()).describe(description);
  const value = formDefault ?? described;
  return value === null ? field.optional() : field.default(value);
}

export function optionsSchemaOf(format: string): z.ZodObject {
  const settings = Object.entries(exportFormats[format] ?? {});
  return z.strictObject(
    Object.fromEntries(
      settings.map(([name, described]) => [name, schemaFromDescriptor(name, described)]),
    ),
  );
}
