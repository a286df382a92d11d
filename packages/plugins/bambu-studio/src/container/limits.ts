// What a container may take. All of it is compared with what the archive declares, before anything is unpacked.

const MEBIBYTE = 1024 ** 2;

/** Beyond the largest plates of today's printers, with their models packed beside them. */
export const maximumArchiveBytes = 512 * MEBIBYTE;
export const maximumExpandedBytes = 1024 * MEBIBYTE;
export const maximumPlateBytes = 512 * MEBIBYTE;
export const maximumSliceInfoBytes = MEBIBYTE;
/** A real container has about fifteen. */
export const maximumEntries = 1024;
/** Four material systems have sixteen slots, and people save more filaments than they load. */
export const maximumFilamentColors = 64;

/** The slicer's settings take 30 to 60 KB behind the program's header; long start programs may precede them. */
export const configScanBytes = MEBIBYTE;
/** 64 lines of comments take far less. */
export const producerScanBytes = 64 * 1024;
/** How many packed bytes are unpacked at a time. They may become a thousand times as many. */
export const producerPushBytes = 1024;
