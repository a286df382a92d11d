/*
 * Lists the routes by which a format can be reached: a kernel's export alone, an export followed
 * by one conversion, or a conversion alone. Exports and conversions are first described in the
 * same shape, then joined where their formats meet, and finally stripped of empty parts. The order
 * of the routes matters, because resolving an export target takes the first route that fits.
 */
import type {
  CapabilitiesManifest,
  CapabilityRoute,
  SchemaWithDefaults,
} from '../../contracts/capabilities.ts';
import type { RuntimeContentDeclaration } from '../../contracts/content/content-request.ts';
import type { KernelRegistration } from '../../contracts/registrations.ts';
import type { TranscoderEdge } from '../../contracts/transcoder.ts';
import { exportTarget, supportedContent } from '../../middleware/content-routing.ts';
import type { PluginLoading } from '../parts.ts';
import { buildContentCapability, deriveJsonSchema } from './derived-schemas.ts';
import { mergeJsonSchemas, omitJsonSchemaProperties } from './option-schemas.ts';

type Plugins = Pick<PluginLoading, 'middleware' | 'transcoders'>;

/** A way to a format, with what its callers may ask of it. */
interface Way {
  readonly route: Omit<CapabilityRoute, 'content' | 'exportOptions'>;
  readonly content: RuntimeContentDeclaration;
  readonly options: SchemaWithDefaults;
}

interface Conversion extends Way {
  readonly edge: TranscoderEdge;
}

/** Each kernel's exports, with what transcoders make of them, and then what transcoders make of any files. */
export function buildCapabilitiesManifest(
  kernels: readonly KernelRegistration[],
  plugins: Plugins,
): CapabilitiesManifest {
  const conversions = describeConversions(plugins);
  // Conversions are joined to exports only, never to each other, so a target that needs two
  // conversions gets no route. Each export is followed directly by its own conversions.
  const exported = kernels
    .flatMap((kernel) => describeExports(kernel, plugins))
    .flatMap((way) => [way, ...conversions.flatMap((conversion) => convert(way, conversion))]);
  return {
    routes: [...exported, ...conversions].map(toRoute),
    registrations: kernels.map(({ extensions }) => ({ kind: 'kernel', extensions })),
  };
}

/**
 * Shared as a marker: toRoute compares by identity, so an equal but separate empty object would
 * show up as exportOptions.
 */
const noOptions: SchemaWithDefaults = { schema: {}, defaults: {} };

function describeExports(kernel: KernelRegistration, { middleware }: Plugins): Way[] {
  return Object.entries(kernel.exports).map(([id, { extension, optionsSchema }]) => ({
    route: { kernelId: kernel.id, targetFormat: extension, fidelity: fidelityOf(extension) },
    content: supportedContent(exportTarget(kernel, id), middleware),
    options: optionsSchema
      ? deriveJsonSchema(optionsSchema, `export:${kernel.id}:${id}`)
      : noOptions,
  }));
}

function describeConversions({ transcoders }: Plugins): Conversion[] {
  // An edge without declared content carries none, so a joined route through it loses all content
  // of its export.
  return [...transcoders.values()].flatMap(({ id, edges }) =>
    edges.map((edge) => ({
      edge,
      route: {
        targetFormat: edge.to,
        sourceFormat: edge.from,
        transcoderId: id,
        fidelity: fidelityOf(edge.from, edge.to),
      },
      content: edge.content ?? [],
      options: edge.optionsSchema
        ? deriveJsonSchema(edge.optionsSchema, `transcoder:${id}:${edge.from}:${edge.to}`)
        : noOptions,
    })),
  );
}

/** The export and the conversion in one, where they fit together. */
function convert(exported: Way, { edge, route, content, options }: Conversion): Way[] {
  const { kernelId, targetFormat } = exported.route;
  // An export in the wanted format is never converted first.
  if (edge.from !== targetFormat || edge.to === targetFormat) return [];
  // The edge fixes these options of the export itself, so callers aren't offered them. If the edge
  // declares an option of the same name, that one is still offered.
  const pinned = Object.keys(edge.pinnedSourceOptions ?? {});
  const owners = {
    source: `the ${targetFormat} export of ${kernelId}`,
    target: `${route.transcoderId} ${edge.from} → ${edge.to}`,
  };
  // The conversion's route is spread last, so its target format and fidelity win over the
  // export's. Its fidelity already takes the source format into account. Content has to survive
  // both steps: an export with topology and edges, through an edge that carries only edges, keeps
  // only edges.
  return [
    {
      route: { ...exported.route, ...route },
      content: exported.content.filter((key) => content.includes(key)),
      options: mergeJsonSchemas(
        omitJsonSchemaProperties(exported.options, pinned),
        options,
        owners,
      ),
    },
  ];
}

function toRoute({ route, content, options }: Way): CapabilityRoute {
  const capability = buildContentCapability('export', content);
  return {
    ...route,
    ...(capability && { content: capability }),
    ...(options !== noOptions && { exportOptions: options }),
  };
}

/** Formats that keep exact surfaces. */
const exactFormats = new Set(['3dm', 'brep', 'iges', 'igs', 'sat', 'step', 'stp', 'x_b', 'x_t']);

/**
 * One inexact format is enough to lose exactness: step to iges gives brep, step to glb gives mesh.
 */
function fidelityOf(...formats: readonly string[]): CapabilityRoute['fidelity'] {
  return formats.every((format) => exactFormats.has(format)) ? 'brep' : 'mesh';
}
