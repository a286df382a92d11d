import type { RenderOptions, RenderResult } from '@zorlen/openscad';

/** What runs models in the OpenSCAD language, as the kernel uses it. */
export interface PlovaniteEngineBackend {
  /** Names the build in use. */
  readonly backend: string;
  /** Why another build than the preferred one is in use. */
  readonly backendCause?: unknown;
  /** The customizer parameters of a source, as JSON text (`customizerOutputSchema`). */
  parameters(source: string): string;
  renderToGlb(source: string, options: RenderOptions): Promise<RenderResult>;
  /** The size of what the engine keeps of earlier renders. */
  cacheStats(): { readonly bytes: number };
  clearCache(): void;
}

export type { RenderOptions, RenderResult };
