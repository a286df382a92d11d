// Keeps contained programs from making links. Whoever reads what they wrote, outside of the sandbox, would follow them.

import { endianness } from 'node:os';
import { findSeatbeltProfile, isSandboxVector, type SandboxVector } from './sandbox-vector.ts';

export interface LinkRefusalOptions {
  readonly platform?: NodeJS.Platform;
  readonly bwrapPath?: string;
}

/**
 * Adds the refusal to a sandboxed command. On Linux the child has to find `linkRefusalProgram()` on its descriptor 3.
 * Fails when the command has another form than expected.
 */
export function refuseLinkCreation(
  vector: readonly string[],
  { platform = process.platform, bwrapPath = 'bwrap' }: LinkRefusalOptions = {},
): SandboxVector {
  if (!isSandboxVector(vector)) {
    throw new Error('the sandbox runtime returned a vector Qiv cannot refuse links in.');
  }
  const [shell, option, line] = vector;
  if (platform === 'linux') {
    const start = `${bwrapPath} `;
    if (!line.startsWith(start)) {
      throw new Error('the sandbox runtime did not start bwrap, so links cannot be refused.');
    }
    return [shell, option, `${start}--seccomp 3 ${line.slice(start.length)}`];
  }
  if (platform !== 'darwin') return vector;
  const profile = findSeatbeltProfile(line);
  if (profile.status !== 'found') {
    const reason =
      profile.status === 'not-closed'
        ? 'the Seatbelt profile is not closed'
        : 'the sandbox runtime did not pass one Seatbelt profile';
    throw new Error(`${reason}, so links cannot be refused.`);
  }
  const { end } = profile;
  return [shell, option, `${line.slice(0, end)}${seatbeltLinkRefusal}${line.slice(end)}`];
}

const seatbeltLinkRefusal = ' (deny file-link) (deny file-write-create (vnode-type SYMLINK))';

export interface LinkCalls {
  /** How the kernel names the architecture in its audit records. */
  readonly architecture: number;
  /** Laid over the number of a call before it is compared. */
  readonly mask?: number;
  readonly calls: readonly number[];
}

/** "io_uring_setup" makes links too, without any of the other calls. Its number is the same everywhere. */
const ioUringSetup = 425;

/** The calls that make links, of every architecture that a host of ours runs programs of. */
const linkCalls: readonly LinkCalls[] = [
  {
    architecture: 0xc000_003e, // x86-64: link, symlink, linkat, symlinkat
    mask: 0xbfff_ffff, // the same calls in the table of x32 programs
    calls: [86, 88, 265, 266, ioUringSetup],
  },
  { architecture: 0x4000_0003, calls: [9, 83, 303, 304, ioUringSetup] }, // i386
  { architecture: 0xc000_00b7, calls: [37, 36, ioUringSetup] }, // ARM64 has only linkat, symlinkat
  { architecture: 0x4000_0028, calls: [9, 83, 330, 331, ioUringSetup] }, // ARM
];

let program: Uint8Array | undefined;

/** The filter for system calls that bubblewrap reads from descriptor 3. */
export function linkRefusalProgram(): Uint8Array {
  if (endianness() !== 'LE') {
    throw new Error('the link-refusing seccomp program is built for little-endian hosts only.');
  }
  program ??= assembleLinkRefusal(linkCalls);
  return program;
}

interface Instruction {
  readonly code: number;
  ifTrue: number;
  readonly ifFalse: number;
  k: number;
}

const bpfLoadWord = 0x20;
const bpfJumpEqual = 0x15;
const bpfJump = 0x05;
const bpfAnd = 0x54;
const bpfReturn = 0x06;
const seccompAllow = 0x7fff_0000;
const seccompRefuse = 0x0005_0001; // the call fails with EPERM

/** First the architecture is looked up, then the number of the call among those that it refuses. */
export function assembleLinkRefusal(table: readonly LinkCalls[]): Uint8Array {
  const code: Instruction[] = [];
  const emit = (operation: number, k: number, ifTrue = 0, ifFalse = 0): Instruction => {
    const instruction = { code: operation, ifTrue, ifFalse, k };
    code.push(instruction);
    return instruction;
  };
  const callNumberAt = 0;
  const architectureAt = 4;

  emit(bpfLoadWord, architectureAt);
  const blocks = table.map(({ architecture }) => {
    emit(bpfJumpEqual, architecture, 0, 1);
    return { jump: emit(bpfJump, 0), next: code.length };
  });
  emit(bpfReturn, seccompRefuse);
  const comparisons: { readonly jump: Instruction; readonly next: number }[] = [];
  for (const [index, { mask, calls }] of table.entries()) {
    const { jump, next } = blocks[index]!;
    jump.k = code.length - next;
    emit(bpfLoadWord, callNumberAt);
    if (mask !== undefined) emit(bpfAnd, mask);
    for (const call of calls) {
      comparisons.push({ jump: emit(bpfJumpEqual, call), next: code.length });
    }
    emit(bpfReturn, seccompAllow);
  }
  for (const { jump, next } of comparisons) jump.ifTrue = code.length - next;
  emit(bpfReturn, seccompRefuse);
  return encode(code);
}

function encode(code: readonly Instruction[]): Uint8Array {
  const bytes = Buffer.alloc(code.length * 8);
  for (const [index, { code: operation, ifTrue, ifFalse, k }] of code.entries()) {
    bytes.writeUInt16LE(operation, index * 8);
    bytes.writeUInt8(ifTrue, index * 8 + 2); // throws beyond a byte
    bytes.writeUInt8(ifFalse, index * 8 + 3);
    bytes.writeUInt32LE(k, index * 8 + 4);
  }
  return bytes;
}
