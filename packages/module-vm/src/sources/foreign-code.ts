import { packageCdns } from '../packages/package-cdns.ts';

/** Tells whether the person lets a project load code from this origin, such as "https://example.com". */
export type AdmitsOrigin = (origin: string) => Promise<boolean>;

/** Code that runs only once the person has agreed to where it comes from. */
export class ForeignCodeError extends Error {
  readonly details: {
    readonly foreignCode: { readonly importer: string; readonly origin: string };
  };

  constructor(importer: string, { host, origin }: URL) {
    super(`${importer} loads code from ${host}. Only the person can allow that, beside the model.`);
    this.name = 'ForeignCodeError';
    this.details = { foreignCode: { importer, origin } };
  }
}

/** An address tells its host what a model puts into it, so nothing is asked for before the person has agreed. */
export async function assertAdmitted(
  url: URL,
  importer: string,
  admitsOrigin: AdmitsOrigin = async () => false,
): Promise<void> {
  const { origin } = url;
  const isCdn = packageCdns.some((cdn) => cdn.origin === origin);
  if (!isCdn && !(await admitsOrigin(origin))) throw new ForeignCodeError(importer, url);
}
