/** What pictures for the agent look like: as models do in the window, as far as the renderer can draw that. */
export const renderProfile = {
  ambientOcclusion: {
    radiusCssPixels: 24,
    intensity: 1,
    distanceFalloff: 1,
    falloffEndRatio: 1,
    falloffRange: 1,
    denoiseDepthTolerance: 0.01,
    samples: 12,
    resolutionScale: 0.5,
  },
  headlamp: {
    intensity: 2,
    /** How far before the target it is aimed from, in the measure of the offsets. */
    targetDistance: 1,
    rightOffset: -0.4,
    targetRightSkew: 0,
    upOffset: 0.6,
    targetUpSkew: 0,
  },
  ambientIntensity: 1.1,
  environment: { name: 'studio', intensity: 0.3 },
  lineWidthCssPixels: 1.5,
  edgeColor: '#1a1a1a',
  toneMapping: 'none',
  exposure: 1,
} as const;

/** Pictures are looked at about this large, whatever their number of pixels. */
const displayedPixels = 800;

export function pixelRatioOf(width: number, height: number): number {
  return Math.max(1, Math.min(width, height) / displayedPixels);
}
