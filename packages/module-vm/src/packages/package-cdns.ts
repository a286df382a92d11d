import valid from 'semver/functions/valid.js';
import { readModule, requestModule } from '../module-download.ts';
import { parsePackageSpecifier } from './package-names.ts';

/** A public server that gives out registry packages as script modules. */
export interface PackageCdn {
  readonly provider: 'esm.sh' | 'jsdelivr';
  readonly origin: string;
}

/** The servers in the order in which they are asked. */
export const packageCdns: readonly PackageCdn[] = [
  { provider: 'esm.sh', origin: 'https://esm.sh' },
  { provider: 'jsdelivr', origin: 'https://cdn.jsdelivr.net' },
];

export interface DownloadedPackage {
  readonly code: string;
  readonly exactVersion: string;
  readonly resolvedUrl: string;
}

const maximumResponseBytes = 32 * 1024 * 1024; // the largest modelling libraries have about 10 MB
const versionPattern = /@(\d+\.\d+\.\d+(?:[-+][\w.+-]+)?)/; // "/three@0.180.0/es2022/three.mjs"

export async function downloadPackage(
  cdn: PackageCdn,
  specifier: string,
  signal: AbortSignal,
): Promise<DownloadedPackage> {
  const { url, response, bundlePath } = await requestPackage(cdn, specifier, signal);
  const { contents, url: resolvedUrl } = await readModule(response, url.href, {
    maximumBytes: maximumResponseBytes,
    excess: `Package '${specifier}' exceeds ${maximumResponseBytes} bytes.`,
    failure: 'HTTP',
  });
  const code = new TextDecoder().decode(contents);
  const exactVersion =
    exactVersionOf(specifier) ??
    versionPattern.exec(`${resolvedUrl}\n${bundlePath ?? ''}\n${code.slice(0, 1024)}`)?.[1];
  if (exactVersion === undefined) {
    throw new Error('CDN response did not identify an exact package version.');
  }
  return { code, exactVersion, resolvedUrl };
}

interface PackageAnswer {
  readonly url: URL;
  readonly response: Response;
  readonly bundlePath: string | null;
}

async function requestPackage(
  { provider, origin }: PackageCdn,
  specifier: string,
  signal: AbortSignal,
): Promise<PackageAnswer> {
  if (provider === 'jsdelivr') {
    const url = new URL(`/npm/${specifier}/+esm`, origin);
    return { url, response: await requestModule(url, signal), bundlePath: null };
  }
  const url = new URL(`/${specifier}?bundle`, origin);
  const response = await requestModule(url, signal);
  // The answer is a module of one line that only names the actual bundle.
  const bundlePath = response.headers.get('x-esm-path');
  if (!response.ok || bundlePath === null) return { url, response, bundlePath };
  await response.body?.cancel();
  const bundleUrl = bundleUrlOf(url, bundlePath, specifier);
  return { url: bundleUrl, response: await requestModule(bundleUrl, signal), bundlePath };
}

/** "/three@0.180.0", "/@scope/name@^1.2.0/es2022/name.mjs" and "/npm/three@0.180.0/+esm" */
const mainModulePath =
  /^\/(?:npm\/)?((?:@[^/@]+\/)?([^/@]+))@[^/]+(?:\/\+esm|\/\w+\/\2(?:\.bundle)?\.mjs)?$/;

/** The package that a module of a CDN imports by this address, unless it wants only a part of it. */
export function packageNameOf({ pathname }: URL): string | undefined {
  return mainModulePath.exec(pathname)?.[1];
}

function bundleUrlOf(url: URL, bundlePath: string, specifier: string): URL {
  const bundle = new URL(bundlePath, url);
  const version = exactVersionOf(specifier);
  const ofVersion = `/${parsePackageSpecifier(specifier).name}@${version}/`;
  const isSelected =
    bundle.origin === url.origin &&
    bundle.pathname.endsWith('.bundle.mjs') &&
    (version === undefined || decodeURIComponent(bundle.pathname).startsWith(ofVersion));
  if (isSelected) return bundle;
  throw new Error('CDN did not return a same-origin bundle for the selected package version.');
}

/** The version that the specifier asks for, when it allows no other. */
function exactVersionOf(specifier: string): string | undefined {
  const { version } = parsePackageSpecifier(specifier);
  return version !== undefined && valid(version) === version ? version : undefined;
}
