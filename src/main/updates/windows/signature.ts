import { basename, isAbsolute, normalize } from 'node:path/win32';
import { z } from 'zod';

const signatureSchema = z.object({
  path: z.string(),
  /** "Authenticode" in the file itself, "Catalog" for files that a catalog of the system lists. */
  signatureType: z.string(),
  /** The system counts the file as its own. */
  osBinary: z.boolean(),
  subject: z.string(),
  timestamp: z.string().nullable(),
  embeddedSubject: z.string(),
  productVersion: z.string().nullable(),
  productName: z.string().nullable(),
});

/** What Windows says of a file's signature. */
export type WindowsSignatureVerdict = z.infer<typeof signatureSchema>;

export interface WindowsSignatureExpectation {
  readonly path: string;
  readonly publisher: string;
  readonly expectedVersion?: string;
  readonly expectedProductName?: string;
  /** Unless it is false. */
  readonly timestampRequired?: boolean;
  /** A file that belongs to Windows may pass too, but never the application's own program. */
  readonly allowWindowsComponent?: boolean;
}

/** What signtool says of the signatures in a file itself. */
export interface SigntoolVerification {
  readonly verified: boolean;
  readonly timestamped: boolean;
}

/** Reads what signtool prints when it is asked for everything. */
export function parseSigntoolVerification(output: string): SigntoolVerification {
  const signatures = output.match(/^Signature Index: \d+/gm)?.length ?? 0;
  const timestamps = output.match(/^The signature is timestamped: /gm)?.length ?? 0;
  return {
    verified:
      signatures > 0 &&
      !/signed in catalog/i.test(output) &&
      /^Successfully verified: /m.test(output) &&
      /^Number of errors: 0[ \t\r]*$/m.test(output),
    timestamped: signatures > 0 && timestamps === signatures,
  };
}

/** Throws with every point in which the file isn't what was expected. */
export function validateWindowsSignature(
  input: unknown,
  expected: WindowsSignatureExpectation,
  embedded?: SigntoolVerification,
): void {
  const verdict = signatureSchema.parse(input);
  const isTrusted = isWindowsComponent(verdict, expected, embedded);
  const disagreements = identityDisagreements(verdict, expected, isTrusted);
  if (disagreements.length === 0) return;
  const observed = JSON.stringify({
    ...verdict,
    path: basename(verdict.path),
    timestamp: verdict.timestamp !== null,
    ...(embedded && { embedded }),
  });
  throw new Error(
    `Windows signature disagrees with the required identity in ${disagreements.join(', ')}: ${observed}`,
  );
}

function isWindowsComponent(
  { signatureType, osBinary, subject, path }: WindowsSignatureVerdict,
  { allowWindowsComponent = false, timestampRequired = true }: WindowsSignatureExpectation,
  embedded: SigntoolVerification | undefined,
): boolean {
  return (
    allowWindowsComponent &&
    signatureType === 'Catalog' &&
    osBinary &&
    subject === windowsComponentSigner &&
    basename(path).toLowerCase() !== 'qiv.exe' &&
    embedded?.verified === true &&
    (embedded.timestamped || !timestampRequired)
  );
}

/** Signs the catalogs of Windows. */
const windowsComponentSigner =
  'CN=Microsoft Windows, O=Microsoft Corporation, L=Redmond, S=Washington, C=US';

function identityDisagreements(
  verdict: WindowsSignatureVerdict,
  expected: WindowsSignatureExpectation,
  isTrusted: boolean,
): string[] {
  const { publisher, expectedVersion, expectedProductName, timestampRequired = true } = expected;
  const { productVersion, productName } = verdict;
  const checks: readonly [name: string, agrees: boolean][] = [
    ['path', isAbsolute(expected.path) && comparable(expected.path) === comparable(verdict.path)],
    ['embeddedSubject', publisher.trim() !== '' && verdict.embeddedSubject === publisher],
    ['signatureType', isTrusted || (verdict.signatureType === 'Authenticode' && !verdict.osBinary)],
    ['subject', isTrusted || verdict.subject === publisher],
    ['timestamp', isTrusted || !timestampRequired || verdict.timestamp !== null],
    [
      `productVersion (expected ${JSON.stringify(expectedVersion)})`,
      expectedVersion === undefined || productVersion === expectedVersion,
    ],
    [
      `productName (expected ${JSON.stringify(expectedProductName)})`,
      expectedProductName === undefined || productName === expectedProductName,
    ],
  ];
  return checks.filter(([, agrees]) => !agrees).map(([name]) => name);
}

function comparable(path: string): string {
  return normalize(path).toLowerCase();
}
