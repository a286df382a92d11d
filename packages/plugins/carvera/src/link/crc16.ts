const POLYNOMIAL = 0x1021;

const table = Uint16Array.from({ length: 256 }, (_, index) => {
  let rest = index << 8;
  for (let bit = 0; bit < 8; bit += 1) {
    rest = rest & 0x8000 ? (rest << 1) ^ POLYNOMIAL : rest << 1;
  }
  return rest;
});

/** The CRC-16 of XMODEM: it begins with 0 and reflects nothing. */
export function crc16(bytes: Uint8Array): number {
  let crc = 0;
  for (const byte of bytes) crc = ((crc << 8) & 0xffff) ^ table[(crc >> 8) ^ byte]!;
  return crc;
}
