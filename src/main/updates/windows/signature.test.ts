/*
 * Checks the judgement on a signature verdict and the reading of signtool's output, without
 * running a Windows tool. One verdict that passes serves as the base, and the cases change a field
 * or two of it, so the points named in the error show which comparison failed. The last test feeds
 * parsed signtool text into the validation of a system file.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import { parseSigntoolVerification, validateWindowsSignature } from './signature.ts';

const publisher = 'CN=Qiv Makers, O=Qiv Makers, C=CH';
const verdict = {
  path: 'C:\\Users\\Ada\\AppData\\Local\\qiv-updater\\Qiv-win32-x64.exe',
  signatureType: 'Authenticode',
  osBinary: false,
  subject: publisher,
  timestamp: '2026-01-01T00:00:00.0000000',
  embeddedSubject: publisher,
  productVersion: '1.2.0',
  productName: 'Qiv',
};
/**
 * Differs from the verdict's path in slashes and case; both become the same lower-case text with
 * backslashes before they are compared.
 */
const expected = {
  path: 'c:/users/ada/appdata/local/qiv-updater/qiv-win32-x64.exe',
  publisher,
  expectedVersion: '1.2.0',
  expectedProductName: 'Qiv',
};

test('an installer of the publisher passes', () => {
  validateWindowsSignature(verdict, expected);
  validateWindowsSignature(
    { ...verdict, timestamp: null },
    { ...expected, timestampRequired: false },
  );
});

// Points come in the order of the checks, so embeddedSubject precedes subject.
for (const [changes, points] of [
  [{ timestamp: null }, 'timestamp'],
  [{ embeddedSubject: 'CN=Somebody' }, 'embeddedSubject'],
  [{ subject: '', embeddedSubject: '' }, 'embeddedSubject, subject'],
  [{ signatureType: 'Catalog', osBinary: true }, 'signatureType'],
  [{ productVersion: '1.1.9' }, 'productVersion (expected "1.2.0")'],
  [{ productName: 'Qiv Staging' }, 'productName (expected "Qiv")'],
  [{ path: 'C:\\other.exe' }, 'path'],
] as const) {
  test(`another one is refused for its ${points}`, () => {
    // The message keeps just the file's base name, so the folder Ada from the full path must not
    // show up in it.
    assert.throws(
      () => validateWindowsSignature({ ...verdict, ...changes }, expected),
      ({ message }: Error) =>
        message.startsWith(
          `Windows signature disagrees with the required identity in ${points}: {"path":"`,
        ) && !message.includes('Ada'),
    );
  });
}

test('a file of Windows passes only when that is allowed and signtool agrees', () => {
  const subject = 'CN=Microsoft Windows, O=Microsoft Corporation, L=Redmond, S=Washington, C=US';
  const path = 'C:\\qiv\\vulkan-1.dll';
  // The embedded subject stays the publisher's, which a system file needs as well.
  const file = { ...verdict, path, subject, signatureType: 'Catalog', osBinary: true };
  const component = { path, publisher, allowWindowsComponent: true };
  const signature =
    'Signature Index: 0 (Primary Signature)\r\nThe signature is timestamped: today\r\n';
  const end = 'Successfully verified: vulkan-1.dll\r\nNumber of errors: 0\r\n';
  const said = parseSigntoolVerification(signature + end);
  assert.deepEqual(said, { verified: true, timestamped: true });
  validateWindowsSignature(file, component, said);

  const own = 'C:\\qiv\\Qiv.exe';
  // Each of these three calls lacks one condition: signtool's answer, the allowance, or a name
  // other than qiv.exe.
  assert.throws(() => validateWindowsSignature(file, component));
  assert.throws(() => validateWindowsSignature(file, { path, publisher }, said));
  assert.throws(() => {
    validateWindowsSignature({ ...file, path: own }, { ...component, path: own }, said);
  });
  // Two signatures with one timestamp line: 1 is not 2, so timestamped is false while verified
  // stays true.
  const second = parseSigntoolVerification(`${signature}Signature Index: 1\r\n${end}`);
  assert.deepEqual(second, { verified: true, timestamped: false });
  const inCatalog = parseSigntoolVerification(`${signature}File is signed in Catalog: x\r\n${end}`);
  assert.equal(inCatalog.verified, false);
  assert.equal(parseSigntoolVerification(end).verified, false);
});
