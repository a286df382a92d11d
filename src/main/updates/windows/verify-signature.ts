/*
 * Gets the signature facts of a file from Windows PowerShell as JSON, adds signtool's answer when
 * a catalog-signed file may belong to Windows, and hands both to the validation, which throws on a
 * mismatch. The calls run one after the other, since the signature type in the first answer
 * decides whether signtool is asked. A tool that fails or times out rejects as well.
 */
import { execFile } from 'node:child_process';
import { isAbsolute, join } from 'node:path/win32';
import { promisify } from 'node:util';
import { parseSigntoolVerification, validateWindowsSignature } from './signature.ts';
import type { SigntoolVerification, WindowsSignatureExpectation } from './signature.ts';

const run = promisify(execFile);

/**
 * Asks Windows who signed the file, and throws unless it is as expected. Files of Windows itself pass only with a
 * signtool, which is a program of its makers' for developers.
 */
export async function verifyWindowsSignature(
  expected: WindowsSignatureExpectation,
  signtool?: string,
): Promise<void> {
  if (process.platform !== 'win32') throw new Error('Authenticode verification requires Windows');
  // A missing SystemRoot becomes an empty string, which isn't absolute, so it ends in the error
  // below.
  const { SystemRoot: systemRoot = '' } = process.env;
  if (!isAbsolute(systemRoot) || !isAbsolute(expected.path)) {
    throw new Error('Windows signature verification requires absolute system and candidate paths');
  }
  const powerShell = join(systemRoot, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe');
  const script = Buffer.from(verificationScript, 'utf16le').toString('base64');
  // The path travels in an environment variable, so quotes or spaces in it can't change the
  // script. It is set after the copied variables and so replaces an inherited one of that name.
  const { stdout, stderr } = await run(
    powerShell,
    ['-NoLogo', '-NoProfile', '-NonInteractive', '-EncodedCommand', script],
    {
      env: { ...powerShellEnvironment(process.env), QIV_SIGNATURE_FILE: expected.path },
      timeout: 30_000,
      maxBuffer: 65_536,
      windowsHide: true,
    },
  );
  // Text on stderr counts as a failure even when PowerShell exits with zero.
  const complaint = stderr.trim().slice(0, 1000);
  if (complaint) {
    throw new Error(`Windows signature verification reported a tool error: ${complaint}`);
  }
  const verdict = JSON.parse(stdout) as { readonly signatureType?: unknown } | null;
  // Unless all three conditions hold, embedded stays undefined, and a Catalog file is then
  // refused.
  const embedded =
    expected.allowWindowsComponent && signtool && verdict?.signatureType === 'Catalog'
      ? await askSigntool(signtool, expected.path)
      : undefined;
  validateWindowsSignature(verdict, expected, embedded);
}

async function askSigntool(signtool: string, path: string): Promise<SigntoolVerification> {
  const limits = { timeout: 60_000, maxBuffer: 1_048_576, windowsHide: true };
  // A non-zero exit code rejects here, before parsing. With /all and /v signtool prints the lines
  // for each signature that the parser counts.
  const { stdout } = await run(signtool, ['verify', '/pa', '/all', '/v', path], limits);
  return parseSigntoolVerification(stdout);
}

/** Modules of another PowerShell, which a person's own variables may name, fail in this one. */
function powerShellEnvironment(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  // The entries keep the spelling that the system gives, such as PSModulePath, so names are
  // compared in lower case.
  return Object.fromEntries(
    Object.entries(environment).filter(([name]) => name.toLowerCase() !== 'psmodulepath'),
  );
}

// A signature that isn't valid gives a verdict without subjects, which no publisher has.
const verificationScript = `
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false
$path = $env:QIV_SIGNATURE_FILE
$signature = Get-AuthenticodeSignature -LiteralPath $path
$isValid = $signature.Status -eq 'Valid'
$embedded = ''
try {
  $embedded = [System.Security.Cryptography.X509Certificates.X509Certificate]::CreateFromSignedFile($path).Subject
} catch {}
$stamp = $signature.TimeStamperCertificate
$version = [System.Diagnostics.FileVersionInfo]::GetVersionInfo($path)
[Console]::Out.Write((ConvertTo-Json -Compress @{
  path = $path
  signatureType = [string]$signature.SignatureType
  osBinary = [bool]$signature.IsOSBinary
  subject = $(if ($isValid) { $signature.SignerCertificate.Subject } else { '' })
  timestamp = $(if ($isValid -and $stamp) { $stamp.NotBefore.ToString('o') } else { $null })
  embeddedSubject = $(if ($isValid) { $embedded } else { '' })
  productVersion = $version.ProductVersion
  productName = $version.ProductName
}))
`;
