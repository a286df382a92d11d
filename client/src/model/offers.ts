import type { CapabilitiesManifest } from '@zorlen/runtime';
import type { DocumentEvents } from '@zorlen/runtime/client';

export type BuiltModel = Extract<DocumentEvents['evaluated'], { readonly success: true }>;

/** One way to look at a model: its solids, or one of its drawings. */
export interface Picture {
  readonly title: string;
  readonly kind: 'solids' | 'drawing';
  readonly view: string;
  readonly instance?: string;
}

export function picturesOf({ views }: BuiltModel): Picture[] {
  return views.flatMap(({ id: view, title, mimeType, instances }) => {
    const kind = mimeType === 'image/svg+xml' ? 'drawing' : 'solids';
    if (!instances) return [{ title, kind, view }];
    return instances.map(({ id: instance, title }) => ({ title, kind, view, instance }));
  });
}

/** A file format that a model can be exported as. */
export interface Format {
  readonly title: string;
  /** What the kernel host knows it by. */
  readonly target: string;
}

/** What the model's kernel writes itself, and what can be made of that. */
export function formatsOf(
  { exports, kernelId }: BuiltModel,
  { routes }: CapabilitiesManifest,
): Format[] {
  const written = exports.map(({ extension }) => extension);
  const converted = routes
    .filter(
      ({ kernelId: by, sourceFormat = '' }) => by === kernelId && written.includes(sourceFormat),
    )
    .map(({ targetFormat }) => targetFormat);
  return [
    ...exports.map(({ id, title }) => ({ title, target: id })),
    ...Array.from(new Set(converted).difference(new Set(written)), (format) => ({
      title: format === 'gltf' ? 'glTF' : format.toUpperCase(),
      target: format,
    })),
  ];
}
