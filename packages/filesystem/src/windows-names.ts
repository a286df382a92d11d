const devices = /^(?:con|prn|aux|nul|conin\$|conout\$|(?:com|lpt)[1-9¹²³]) *(?:\.|$)/i;

/** Whether Windows can have a file or folder of that name. It takes some for a device, and others for another file. */
export function isNameOnWindows(name: string): boolean {
  return !/[<>:"|?*\\]|[. ]$/.test(name) && !devices.test(name);
}
