import type { VariantOptions } from '../variants/select-variant.ts';

/** Where the files of native kernels may come from, as the person or their company has set it. */
export interface ManagedPreparation {
  /** "locked" takes files only from the mirror, or from this computer. */
  readonly profile: 'open' | 'locked';
  readonly mirror?: Mirror;
  /** A folder that is laid out like a mirror, and asked first. */
  readonly seed?: string;
  readonly selection: Pick<VariantOptions, 'target' | 'emulation'>;
  /** Nothing may be asked of a network. */
  readonly offline: boolean;
}

export interface Mirror {
  /** Serves "blobs/sha256/<hex>", and "qiv-seed.json" as their index. */
  readonly baseUrl: string;
  /** Files that the mirror lacks aren't fetched from elsewhere. */
  readonly noFallback: boolean;
}

// Variables with old names, each with the one that has taken its place.
const renamedVariables: Readonly<Record<string, string>> = {
  QIV_PAYLOAD_MIRROR: 'QIV_DEPENDENCY_MIRROR',
  QIV_PAYLOAD_DIR: 'QIV_DEPENDENCY_DIR',
};

/** Throws a `TypeError` for a setting that makes no sense: guessed, it would fetch from the wrong place. */
export function readManagedPreparation(environment: NodeJS.ProcessEnv): ManagedPreparation {
  const settingOf = (name: string) => environment[name] || undefined;
  for (const [retired, successor] of Object.entries(renamedVariables)) {
    if (settingOf(retired) === undefined) continue;
    throw new TypeError(
      `${retired} was renamed to ${successor}; set ${successor} instead and unset ${retired}.`,
    );
  }
  const profile = settingOf('QIV_ACQUISITION') ?? 'open';
  if (profile !== 'open' && profile !== 'locked') {
    throw new TypeError(
      `QIV_ACQUISITION is "${profile}"; set it to "open" or "locked", or unset it.`,
    );
  }
  const baseUrl = settingOf('QIV_DEPENDENCY_MIRROR');
  const scheme = baseUrl === undefined ? undefined : URL.parse(baseUrl)?.protocol;
  if (baseUrl !== undefined && !['https:', 'http:', 'file:'].includes(scheme ?? '')) {
    throw new TypeError(
      `QIV_DEPENDENCY_MIRROR is "${baseUrl}"; set it to an https://, http:// or file:// base URL whose blobs/sha256/<hex> serves each dependency file.`,
    );
  }
  const emulation = settingOf('QIV_DEPENDENCY_EMULATION');
  if (emulation !== undefined && emulation !== '0' && emulation !== '1') {
    throw new TypeError(
      `QIV_DEPENDENCY_EMULATION is "${emulation}"; set it to "0" to disable the emulation fallback.`,
    );
  }
  const noFallback = profile === 'locked' || settingOf('QIV_DEPENDENCY_MIRROR_NO_FALLBACK') === '1';
  const seed = settingOf('QIV_DEPENDENCY_DIR');
  const target = settingOf('QIV_DEPENDENCY_TARGET');
  return {
    profile,
    ...(baseUrl !== undefined && { mirror: { baseUrl, noFallback } }),
    ...(seed !== undefined && { seed }),
    selection: {
      ...(target !== undefined && { target }),
      ...(emulation === '0' && { emulation: false }),
    },
    offline: profile === 'locked' && baseUrl === undefined,
  };
}
